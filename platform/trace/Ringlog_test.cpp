#include "platform/trace/Ringlog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "platform/fib/FibVia.h"
#include "platform/kiv/value/SmallArray.h"
#include "platform/lumo/Report.h"
#include "platform/mpls/lfib/LfibKeys.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/trace/RingWriter.h"

TRACE_MODULE("RinglogTest");

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

constexpr Ringlog::Sizes kSizes = {8, 8, 8, 8, 8, 8, 8, 8, 64, 16};

class RinglogTest : public testing::Test {
 protected:
  RinglogTest() { setenv("RINGLOGDIR", folder_.c_str(), 1); }
  ~RinglogTest() override {
    Trace::RingWriter::ofProcess().close();
    unsetenv("RINGLOGDIR");
    std::filesystem::remove_all(folder_);
  }

  static void open(const std::string& name) { Ringlog::initialize(name, &kSizes, nullptr, 0, 24, 0, true, 512u); }
  bool exists(const std::string& name) const { return std::filesystem::exists(folder_ / name); }
  std::string content(const std::string& name) const {
    std::ifstream file(folder_ / name, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }
  static std::vector<std::string> messages(std::string_view file) {
    std::vector<std::string> messages;
    for (auto& line : Trace::readRingFile(file)) messages.push_back(line.message);
    return messages;
  }

  const std::filesystem::path folder_ = std::filesystem::temp_directory_path() / ("ringlog" + std::to_string(getpid()));
  const bool made_ = std::filesystem::create_directory(folder_);
};

// Returns its signature, as this compiler spells it.
std::string handleVia(const Mpls::FibVia& via, int again) {
  TRACE_HANDLER("via: {}", via);
  TRACE_DECISION("{} left, {}", again, std::string_view("then done"));
  if (again > 0) handleVia(via, again - 1);
  return __PRETTY_FUNCTION__;
}

TEST_F(RinglogTest, ReaderPrintsWhatWasTraced) {
  open("a-%d-%s.rl");
  const std::string signature = handleVia({.nextHop = Zonet::IpGenAddr("10.0.0.1"), .weight = 5}, 1);
  TRACE_AT(4, "end");
  TRACE_AT(1, "{}|{}", std::string(1000, 'x'), 1);

  auto lines = Trace::readRingFile(content("a-" + std::to_string(getpid()) + "-%s.rl"));
  ASSERT_EQ(lines.size(), 6u);
  const std::string handler = signature + " via: (10.0.0.1 none 5 0) (";
  EXPECT_THAT(lines[0].message, StartsWith("[1] " + handler));
  EXPECT_EQ(lines[1].message, "[1] handleVia: 1 left, then done");
  EXPECT_THAT(lines[2].message, StartsWith("[2] " + handler));
  EXPECT_EQ(lines[3].message, "[2] handleVia: 0 left, then done");
  EXPECT_EQ(lines[4].message, "[0] TestBody: end");
  EXPECT_EQ(lines[4].module, "RinglogTest");
  EXPECT_EQ(lines[4].level, 4);
  EXPECT_THAT(lines[5].message, testing::EndsWith("xxx|1"));
}

// Many of them fall into one nanosecond.
TEST_F(RinglogTest, MessagesOfAllLevelsStandInTheOrderOfTheirTraces) {
  open("a.rl");
  [] {
    TRACE_HANDLER();
    for (int i = 1; i < 100; i += 2) {
      TRACE_DECISION(i);
      TRACE_AT(1, i + 1);
    }
  }();
  const auto all = messages(content("a.rl"));
  ASSERT_EQ(all.size(), 101u);
  for (int i = 1; i <= 100; ++i) EXPECT_THAT(all[i], testing::EndsWith(": " + std::to_string(i)));
}

TEST_F(RinglogTest, TheProgramFormsTheTextFromTheFileAlone) {
  open("a.rl");
  TRACE_DECISION(Mpls::FwdEqvClass("2001:db8::/32 algorithm 128"), Mpls::RouterId{.rtrIdValue = {2, 2, 2, 2}},
                 Mpls::LfibViaKey{Mpls::LFib::Source::ldp, Mpls::LfibViaType{77}, 7}, Zonet::IntfId("Ethernet1"),
                 Kiv::SmallArray<Mpls::FibVia, 1>{{.weight = 2}, {.weight = 3}}, int8_t{-7}, 0.25,
                 std::string("a\x1b[2J\x9b"));
  const auto ringlog = [&](const std::string& arguments) {
    const std::string line = "cd " + folder_.string() + " && " BIN_DIR "/ringlog 2>errors " + arguments;
    return WEXITSTATUS(std::system(line.c_str()));
  };
  EXPECT_EQ(ringlog("a.rl >text"), 0);
  EXPECT_THAT(content("text"), testing::EndsWith(": 2001:db8::/32 algorithm 128 2.2.2.2:0 (ldp 77 7) Ethernet1 [(none "
                                                 "none 2 0) (none none 3 0)] -7 0.25 a [2J \n"));
  EXPECT_EQ(ringlog("--help >text"), 0);
  EXPECT_THAT(content("text"), StartsWith("usage: ringlog FILE"));
  EXPECT_EQ(ringlog("a.rl 1 RinglogTest >text"), 0);
  EXPECT_EQ(content("text") + content("errors"), "");

  const struct {
    const char* arguments;
    int status;
    const char* error;
  } refused[] = {
      {".", 1, "can't read ."},
      {"a.rl >/dev/full", 1, "can't write"},
      {"a.rl RinglogTest", 2, "and not \"RinglogTest\""},
      {"a.rl ''", 2, "levels are digits"},
      {"a.rl 9 Ringlog", 1, "no messages of module Ringlog in a.rl"},
  };
  for (const auto& each : refused) {
    EXPECT_EQ(ringlog(each.arguments), each.status) << each.arguments;
    EXPECT_THAT(content("errors"), HasSubstr(each.error));
  }
}

TEST_F(RinglogTest, AFileThatIsEmptiedBeginsAnew) {
  open("a.rl");
  Lumo::ReportedLines errors;
  [&] {
    TRACE_HANDLER();
    std::filesystem::resize_file(folder_ / "a.rl", 0);
  }();
  TRACE_DECISION("afterwards");
  EXPECT_THAT(errors.take(), ElementsAre(HasSubstr("cut off")));
  EXPECT_THAT(messages(content("a.rl")), ElementsAre(HasSubstr("afterwards")));
}

TEST_F(RinglogTest, AFileOfWhichLittleIsLeftBeginsAnew) {
  open("a.rl");
  const auto trace = [](std::string_view when) { TRACE_DECISION(when); };
  for (const std::string& left : {std::string("\n"), content("a.rl").substr(0, 100), std::string(1000, 'x')}) {
    trace("before");
    std::ofstream(folder_ / "a.rl") << left;
    Lumo::ReportedLines errors;
    trace("under way");
    trace("afterwards");
    EXPECT_THAT(errors.take(), ElementsAre(HasSubstr("cut off"))) << left;
    EXPECT_THAT(messages(content("a.rl")), testing::Contains(HasSubstr("afterwards"))) << left;
  }
}

TEST_F(RinglogTest, EveryLevelKeepsItsNewestMessages) {
  open("a.rl");
  TRACE_AT(1, "rare");
  auto handle = [](int i) {
    TRACE_HANDLER(i);
    if (i % 500 == 0) TRACE_DECISION("{} {}", i, std::string(i % 97, 'x'));
  };
  auto outer = [&] {  // its own record is long gone when it returns
    TRACE_HANDLER("outer");
    for (int i = 1; i <= 100'000; ++i) handle(i);
  };
  outer();

  int handlers = 0, decisions = 0;
  auto lines = Trace::readRingFile(content("a.rl"));
  EXPECT_EQ(lines.at(0).message, "[0] TestBody: rare");
  for (size_t at = lines.size(); --at > 0;) {
    bool isHandler = lines[at].level == 8;
    std::string number = std::to_string(100'000 - (isHandler ? handlers++ : 500 * decisions++));
    ASSERT_THAT(lines[at].message, HasSubstr(" " + number + " ")) << at;
  }
  EXPECT_GT(handlers, 1000);
  EXPECT_GT(decisions, 100);
}

TEST_F(RinglogTest, FileSurvivesACrash) {
  pid_t child = fork();
  if (child == 0) {
    open("crashed-%d.rl");
    TRACE_HANDLER("last");
    TRACE_DECISION("here");
    kill(getpid(), SIGKILL);
  }
  waitpid(child, nullptr, 0);
  EXPECT_THAT(messages(content("crashed-" + std::to_string(child) + ".rl")),
              ElementsAre(testing::EndsWith("last (not finished)"), "[1] TestBody: here"));
}

TEST_F(RinglogTest, ReaderCopesWithDamagedFiles) {
  open("a.rl");
  for (int i = 0; i < 5000; ++i) handleVia({}, 1);
  std::string file = content("a.rl");
  size_t all = messages(file).size();

  // The last ring, of level 9, is cut in half: what is left of it can still be read.
  auto cut = Trace::readRingFile(std::string_view(file).substr(0, file.size() - 8 * 1024));
  EXPECT_GT(std::count_if(cut.begin(), cut.end(), [](auto& line) { return line.level == 9; }), 50);
  EXPECT_LT(cut.size(), all);
  EXPECT_THAT(messages(file.substr(0, 100)), IsEmpty());
  EXPECT_THAT(messages("no ring file" + file), IsEmpty());

  std::minstd_rand random(1);
  auto damage = [&](size_t begin, size_t end) {
    std::string damaged = file;
    for (int i = 0; i < 20; ++i) damaged[begin + random() % (end - begin)] = static_cast<char>(random());
    return messages(damaged).size();
  };
  for (int run = 0; run < 20; ++run) {
    damage(sizeof(Trace::kRingFileMark), sizeof(Trace::RingFileHeader) + 200);
    EXPECT_GT(damage(file.size() - (64 + 16) * 1024, file.size()), all * 9 / 10);
  }
}

TEST_F(RinglogTest, LivesWithoutAFile) {
  std::filesystem::create_directory(folder_ / "folder");
  for (auto name : {"missing/a.rl", "folder", "/dev/null"}) {
    Lumo::ReportedLines errors;
    open(name);
    EXPECT_THAT(errors.take(), ElementsAre(HasSubstr(name)));
    EXPECT_FALSE(traceModule.on(9));
    handleVia({}, 1);
  }
  EXPECT_TRUE(exists("folder") && std::filesystem::exists("/dev/null"));
}

TEST_F(RinglogTest, KeepsWhatEarlierProcessesLeft) {
  std::ofstream(folder_ / "a.rl") << "of another process";
  open("a.rl");
  TRACE_DECISION("one");
  EXPECT_EQ(content("a.rl.old"), "of another process");

  auto changeFile = [] {
    TRACE_HANDLER("begins in a");
    open("a.rl");  // again: goes on
    TRACE_DECISION("two");
    open("b.rl");
  };
  changeFile();
  TRACE_DECISION("three");
  EXPECT_THAT(messages(content("a.rl")), ElementsAre(HasSubstr("one"), HasSubstr("begins in a"), HasSubstr("two")));
  EXPECT_THAT(messages(content("b.rl")), ElementsAre(HasSubstr("three")));

  pid_t child = fork();
  if (child == 0) {
    TRACE_DECISION("of the child");
    _exit(0);
  }
  waitpid(child, nullptr, 0);
  EXPECT_EQ(messages(content("b.rl")).size(), 1u);
}

}  // namespace
