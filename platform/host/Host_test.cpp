#include "platform/host/Host.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "platform/lumo/Report.h"
#include "platform/mpls/config/Config.h"
#include "platform/protocols/LdpStatusColl.h"

namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

std::string library(const std::string& agent) { return BIN_DIR "/libhost_test_" + agent + ".so"; }
constexpr char kInfoPath[] = "routing/mpls/routingInfo/status";

class HostTest : public testing::Test {
 protected:
  Lumo::ReportedLines errors_;
  AgentBase::Host host_;
};

TEST_F(HostTest, AgentsMeetThroughTheStoresWhoeverComesFirstOrComesBack) {
  ASSERT_TRUE(host_.load(library("MplsAgent")));
  ASSERT_TRUE(host_.start("Mpls", "HostTest::MplsAgent"));
  const auto info = host_.corestore()->entity<Mpls::RoutingInfo>(kInfoPath);
  ASSERT_TRUE(info);
  const auto changes = [&] { return host_.command("Mpls", "Cli", "changes heard"); };
  EXPECT_EQ(changes(), "changes heard: 1");
  EXPECT_FALSE(info->mplsRouting());

  ASSERT_TRUE(host_.load(library("LdpAgent")));
  ASSERT_TRUE(host_.start("Ldp", "HostTest::LdpAgent"));
  EXPECT_TRUE(info->mplsRouting());
  host_.scheduler()->runFor(59.9);
  EXPECT_FALSE(info->entropyLabelPop());
  host_.scheduler()->runFor(0.1);
  EXPECT_TRUE(info->entropyLabelPop());
  EXPECT_EQ(changes(), "changes heard: 3");

  // What a crashed agent has published stays, and is its own again. Its timers are gone.
  ASSERT_TRUE(host_.crash("Ldp"));
  host_.scheduler()->runFor(100);
  ASSERT_TRUE(host_.start("Ldp"));
  host_.scheduler()->runFor(100);
  EXPECT_EQ(changes(), "changes heard: 3");
  EXPECT_THAT(errors_.take(), IsEmpty());

  // A second writer neither changes it nor, at its end, withdraws it.
  ASSERT_TRUE(host_.start("Ldp2", "HostTest::LdpAgent"));
  EXPECT_THAT(errors_.take(), ElementsAre("Corestore: agent Ldp2 can't mount mpls/ldp/ldpStatusColl as "
                                          "Ldp::LdpStatusColl: agent Ldp writes it"));
  host_.scheduler()->runFor(100);
  ASSERT_TRUE(host_.stop("Ldp2"));
  EXPECT_EQ(changes(), "changes heard: 3");

  ASSERT_TRUE(host_.stop("Ldp"));
  EXPECT_FALSE(info->mplsRouting());
  EXPECT_THAT(host_.driver()->takeCommands(),
              ElementsAre("mpls_enable 0", "mpls_enable 1", "mpls_enable 1", "mpls_enable 0"));
  EXPECT_THAT(errors_.take(), IsEmpty());
}

TEST_F(HostTest, WhatCantBeDoneIsNamedAndDisturbsNothing) {
  const auto refuses = [&](bool done, const std::string& error) {
    EXPECT_FALSE(done);
    EXPECT_THAT(errors_.take(), ElementsAre(HasSubstr(error)));
  };
  ASSERT_TRUE(host_.load(library("MplsAgent")));
  // The path of one of the agent's outputs holds another type: the agent does the rest.
  host_.corestore()->mount<Kiv::Dir>(kInfoPath, Kiv::Access::read);
  refuses(!host_.start("Mpls", "HostTest::MplsAgent"),
          std::string("agent Mpls can't mount ") + kInfoPath + " as Mpls::RoutingInfo: it holds a Kiv::Dir");

  refuses(host_.load("libNowhere.so"), "can't load library libNowhere.so");
  refuses(host_.load(""), "without a name");
  refuses(host_.start("Ldp"), "can't start agent Ldp: it needs a type");
  refuses(host_.start("Ldp", "Ldp::Agent"), "can't start agent Ldp: no loaded library has the type Ldp::Agent");
  refuses(host_.start("Ldp", "Kiv::Dir"), "agent Ldp: Kiv::Dir is no agent");
  refuses(host_.start("Mpls"), "agent Mpls: it runs already");
  refuses(host_.stop("Ldp"), "agent Ldp does not run");
  refuses(host_.crash("Ldp"), "agent Ldp does not run");
  refuses(host_.command("Mpls", "Web", "changes").has_value(),
          "agent Mpls has no command callback Web, only: Cli (debug)");

  host_.corestore()->entity<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl")->grStatusIs("red");
  EXPECT_EQ(host_.command("Mpls", "Cli", "changes"), "changes: 2");
}

// As an installed host does.
TEST_F(HostTest, FindsLibrariesBesideItsOwn) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's dlopen searches elsewhere";
#endif
  EXPECT_TRUE(host_.load("libhost_test_LdpAgent.so"));
}

// The program itself, as a process of its own. Its input and both outputs lead here, unless the shell redirects them.
class Agenthost {
 public:
  explicit Agenthost(std::vector<std::string> arguments, const std::string& redirections = "") {
    int input[2], output[2];
    EXPECT_EQ(pipe(input) | pipe(output), 0);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
    for (int fd : {STDOUT_FILENO, STDERR_FILENO}) posix_spawn_file_actions_adddup2(&actions, output[1], fd);
    for (int fd : {input[0], input[1], output[0], output[1]}) posix_spawn_file_actions_addclose(&actions, fd);
    arguments.insert(arguments.begin(), {"bash", "-c", R"(exec "$0" "$@" )" + redirections, BIN_DIR "/agenthost"});
    std::vector<char*> argv;
    for (auto& argument : arguments) argv.push_back(argument.data());
    argv.push_back(nullptr);
    EXPECT_EQ(posix_spawnp(&process_, argv[0], &actions, nullptr, argv.data(), environ), 0);
    posix_spawn_file_actions_destroy(&actions);
    close(input[0]), close(output[1]);
    input_ = input[1];
    output_ = fdopen(output[0], "r");
  }
  ~Agenthost() { fclose(output_); }

  void say(const std::string& lines) { EXPECT_EQ(write(input_, lines.data(), lines.size()), ssize_t(lines.size())); }
  void endInput() { close(input_); }
  // Waits for the next line.
  std::string hear() { return hearUntil('\n'); }
  // Waits for the end of the process.
  std::string hearRest() { return hearUntil(EOF); }
  void signal(int number) { kill(process_, number); }
  int exitStatus() {
    int status = 0;
    waitpid(process_, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

 private:
  std::string hearUntil(int end) {
    std::string text;
    for (int c; (c = getc(output_)) != EOF && c != end;) text += static_cast<char>(c);
    return text;
  }

  pid_t process_ = 0;
  int input_;
  FILE* output_;
};

TEST(Agenthost, DoesWhatItsLinesSayUntilASignalEndsItCleanly) {
  for (const int signal : {SIGTERM, SIGINT}) {
    Agenthost host({"load " + library("MplsAgent"), "start Mpls HostTest::MplsAgent", "load " + library("LdpAgent"),
                    "start Ldp HostTest::LdpAgent"});
    EXPECT_EQ(host.hear(), "driver: mpls_enable 0");
    EXPECT_EQ(host.hear(), "driver: mpls_enable 1");
    host.say("crash Ldp\nstart Ldp\nsend Mpls Cli  heard\nrest");
    EXPECT_EQ(host.hear(), " heard: 2");
    host.say("art Ldp\n");
    EXPECT_EQ(host.hear(), "driver: mpls_enable 0");
    EXPECT_EQ(host.hear(), "driver: mpls_enable 1");
    host.say("\nsing");
    host.endInput();
    EXPECT_THAT(host.hear(), HasSubstr("unknown line \"sing\""));
    host.signal(signal);
    EXPECT_EQ(host.hear(), "driver: mpls_enable 0");  // LDP withdraws what it has published
    EXPECT_EQ(host.hearRest(), "");
    EXPECT_EQ(host.exitStatus(), 0);
  }
}

TEST(Agenthost, EndsWhenAnArgumentCantBeDone) {
  for (const std::string line : {"load", "load libNowhere.so", "start Ldp", "stop Ldp", "send Mpls Web x", "sing"}) {
    Agenthost host({"load " + library("MplsAgent"), "start Mpls HostTest::MplsAgent", line, "send Mpls Cli x"});
    EXPECT_THAT(host.hear(), testing::ContainsRegex("can't|does not run|no command|unknown line")) << line;
    host.signal(SIGTERM);  // lest it runs on
    EXPECT_EQ(host.hearRest(), "driver: mpls_enable 0\n") << line;
    EXPECT_EQ(host.exitStatus(), 1) << line;
  }
}

TEST(Agenthost, TellsItsUsage) {
  Agenthost host({"--help"});
  ASSERT_EQ(host.hear(), "usage: agenthost [LINE...]");
  EXPECT_THAT(host.hearRest(), HasSubstr("send AGENT CALLBACK"));
  EXPECT_EQ(host.exitStatus(), 0);
}

// Started with "&", it neither takes what is typed nor is stopped by it. Brought to the foreground, it answers.
TEST(Agenthost, LeavesTheTerminalToTheForeground) {
  int terminal = -1;
  const std::string load = "load " + library("MplsAgent");
  const pid_t shell = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (shell == 0) {
    execlp("bash", "bash", "-mc", R"("$0" "$@" & sleep 0.5; jobs -s; fg)", BIN_DIR "/agenthost", load.c_str(),
           "start Mpls HostTest::MplsAgent", nullptr);
    _exit(1);
  }
  const std::string typed = "send Mpls Cli heard\n";
  ASSERT_EQ(write(terminal, typed.data(), typed.size()), ssize_t(typed.size()));
  std::string shown;
  for (char c; shown.find("heard: 1") == shown.npos && read(terminal, &c, 1) == 1;) shown += c;
  EXPECT_THAT(shown, testing::Not(HasSubstr("Stopped")));
  EXPECT_EQ(write(terminal, "\x03", 1), 1);  // Ctrl-C
  int status = -1;
  waitpid(shell, &status, 0);
  EXPECT_EQ(status, 0) << shown;
  close(terminal);
}

TEST(Agenthost, EndsCleanlyWhateverItsInputAndOutputDo) {
  const std::pair<const char*, const char*> cases[] = {{"</dev/zero >/dev/null", "characters is left out"},
                                                       {"< <(yes 'send Mpls Cli x') > >(true)", "can't write"}};
  for (const auto& [redirections, error] : cases) {
    Agenthost host({"load " + library("MplsAgent"), "start Mpls HostTest::MplsAgent"}, redirections);
    EXPECT_THAT(host.hear(), HasSubstr(error));
    host.signal(SIGTERM);
    EXPECT_EQ(host.exitStatus(), 0) << redirections;
  }
}

// The second answer is more than a pipe holds. The error line about it would go into the same pipe.
TEST(Agenthost, EndsCleanlyThoughItsReaderHasStoppedReading) {
  Agenthost host({"load " + library("MplsAgent"), "start Mpls HostTest::MplsAgent", "send Mpls Cli first",
                  "send Mpls Cli " + std::string(100'000, 'x')});
  EXPECT_EQ(host.hear(), "first: 1");
  host.signal(SIGTERM);
  EXPECT_EQ(host.exitStatus(), 0);
}

}  // namespace
