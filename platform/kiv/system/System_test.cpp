/*
 * Tests toggles read from files and the limit on repeated log messages. The toggle tests write
 * real files into a directory of their own and name it in the environment. Reported lines are
 * caught, so each test can check both the answer and what was said about it. Toggle states and log
 * counts outlive a single test, which is why the tests use different file names and reset the
 * counts.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/kiv/system/Log.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/lumo/Report.h"

namespace {

class ToggleTest : public testing::Test {
 protected:
  ToggleTest() {
    std::filesystem::create_directory(directory_);
    setenv("TOGGLE_DIR", directory_.c_str(), 1);
  }
  ~ToggleTest() override {
    unsetenv("TOGGLE_DIR");
    std::filesystem::remove_all(directory_);
  }

  // The process id keeps test processes that run at the same time out of each other's directory.
  const std::string directory_ = testing::TempDir() + "toggles" + std::to_string(getpid());
};

TEST_F(ToggleTest, TheFirstAnswerHolds) {
  const auto write = [&](const char* text) { std::ofstream(directory_ + "/Toggle_test.json") << text; };
  const auto on = [](const char* toggle, bool byDefault) {
    return Kiv::getToggleState(toggle, "Toggle_test.json", byDefault);
  };
  // "off" appears first as the value of "about", with no colon after it, and then as a key with a
  // blank before its colon. The reader has to pass over the first and accept the second.
  write(R"({"about": "off", "off" : false, "on":true, "odd": 7})");
  Lumo::ReportedLines reports;
  EXPECT_FALSE(on("off", true));
  EXPECT_TRUE(on("on", false));
  EXPECT_TRUE(on("absent", true));
  EXPECT_THAT(reports.take(), testing::IsEmpty());
  // 7 is neither true nor false, so the default holds and one line is reported.
  EXPECT_TRUE(on("odd", true));
  EXPECT_THAT(reports.take(), testing::ElementsAre(testing::HasSubstr("Toggle_test.json: odd")));

  // The file now says the opposite, but the state found at the first question stays, until
  // ToggleHeld overrides it for its scope.
  write(R"({"off": true})");
  EXPECT_FALSE(on("off", true));
  {
    Kiv::ToggleHeld held("off", "Toggle_test.json", true);
    EXPECT_TRUE(on("off", true));
  }
  EXPECT_FALSE(on("off", true));
}

TEST_F(ToggleTest, WithoutReadableFileTheDefaultHolds) {
  std::filesystem::create_directory(directory_ + "/Directory.json");
  std::ofstream(directory_ + "/Secret.json") << R"({"on": false})";
  std::filesystem::permissions(directory_ + "/Secret.json", std::filesystem::perms::none);
  const uid_t user = geteuid();
  constexpr uid_t kNobody = 65534;
  // Permissions don't stop root from reading, so a test run as root takes on another effective
  // user for the checks.
  if (user == 0 && seteuid(kNobody) != 0) GTEST_SKIP() << "root can read every file";

  Lumo::ReportedLines reports;
  EXPECT_TRUE(Kiv::getToggleState("on", "Absent.json"));
  EXPECT_THAT(reports.take(), testing::IsEmpty());
  for (const char* file : {"Directory.json", "Secret.json"}) {
    EXPECT_TRUE(Kiv::getToggleState("on", file));
    EXPECT_THAT(reports.take(), testing::ElementsAre(testing::HasSubstr(std::string(file) + ": can't read on: ")));
  }
  // Restores the user before the fixture removes its directory.
  EXPECT_EQ(seteuid(user), 0);
}

TEST(Log, AFloodAboutOneThingLeavesRoomForOthers) {
  const Kiv::LogHandle handle{"TEST_LOG", Kiv::LogSeverity::error, "Label %s is odd", "It differs.",
                              Kiv::NoActionRequired};
  Lumo::ReportedLines reports;
  // Earlier calls in this process may have used up part of the count.
  Kiv::logPauses();
  for (int i = 0; i < 100; ++i) Kiv::log(handle, "7");
  // Another subject has a count of its own: 10 lines about "7" and this one make 11. Its text also
  // shows that an inserted "%s" isn't replaced again.
  Kiv::log(handle, "%s");
  auto lines = reports.take();
  ASSERT_EQ(lines.size(), 11u);
  EXPECT_EQ(lines.front(), "error TEST_LOG: Label 7 is odd.  It differs.  No action is required.");
  EXPECT_THAT(lines.back(), testing::HasSubstr("Label %s is odd"));
  Kiv::logPauses();
  Kiv::log(handle, "7");
  EXPECT_EQ(reports.take().size(), 1u);
}

}  // namespace
