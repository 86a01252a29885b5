#include <fcntl.h>
#include <poll.h>
#include <sys/select.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>

#include "platform/host/Console.h"
#include "platform/lumo/Report.h"

// The program `agenthost`. Answers and the commands to the forwarding driver go to standard output, errors to standard
// error. When the reader of a pipe stops reading, the agents wait for it, but SIGTERM still ends them.
namespace {
using Kiv::Seconds;

constexpr char kUsage[] = R"(usage: agenthost [LINE...]
Runs agents until SIGTERM or SIGINT comes, and ends them cleanly then. It does what its arguments say, and after them
the lines of its standard input. An argument that can't be done ends it with status 1.
%s
For example: agenthost "load libMplsAgent.so" "start Mpls MplsAgent::Agent"
)";

constexpr size_t kLongestLine = size_t{64} * 1024;
constexpr Seconds kSlice = 0.01;        // how long a task may keep the event loop to itself
constexpr Seconds kBackgroundWait = 1;  // time between checks whether agenthost is still in the background

volatile std::sig_atomic_t stopped = 0, printed = 0;

// After SIGTERM or SIGINT, the program goes on waiting for the reader of a full pipe only while it gets a line out in
// each period of this length. Otherwise giveUpStuckOutputs() replaces the pipe by a file that can't be written, so that
// the blocked write fails.
constexpr unsigned kPatienceSeconds = 2;

void giveUpStuckOutputs(int) {
  const int error = errno;
  for (const int output : {STDOUT_FILENO, STDERR_FILENO}) {
    pollfd room = {output, POLLOUT, 0};
    if (!printed && poll(&room, 1, 0) == 0) dup2(open("/dev/null", O_RDONLY), output);
  }
  printed = 0;
  alarm(kPatienceSeconds);
  errno = error;
}

void stop(int) {
  if (stopped) return;
  stopped = 1;
  printed = 0;
  alarm(kPatienceSeconds);
}

// Returns the signals that it handles. A system call that one of them interrupts begins again.
sigset_t catchSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  struct sigaction action = {};
  action.sa_flags = SA_RESTART;
  for (const int signal : {SIGTERM, SIGINT, SIGALRM}) {
    action.sa_handler = signal == SIGALRM ? giveUpStuckOutputs : stop;
    sigaction(signal, &action, nullptr);
    sigaddset(&signals, signal);
  }
  sigprocmask(SIG_UNBLOCK, &signals, nullptr);
  return signals;
}

Seconds realTime() {
  return std::chrono::duration<Seconds>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// True when another program has the terminal, and gets what is typed there.
bool inBackground() {
  const pid_t foreground = tcgetpgrp(STDIN_FILENO);
  return foreground >= 0 && foreground != getpgrp();
}

class Input {
 public:
  // Waits for input, for `time` at most, and calls f with each line that has come.
  template <class F>
  void wait(Seconds time, F f) {
    const bool listens = open_ && !inBackground();
    time = std::clamp(time, 0.0, open_ && !listens ? kBackgroundWait : 3600.0);
    const timespec limit = {static_cast<time_t>(time), static_cast<long>((time - static_cast<time_t>(time)) * 1e9)};
    fd_set readable;
    FD_ZERO(&readable);
    if (listens) FD_SET(STDIN_FILENO, &readable);
    sigset_t usual;
    sigprocmask(SIG_BLOCK, &signals_, &usual);  // so no signal comes between the test of `stopped` and pselect()
    const int ready = stopped ? 0 : pselect(listens ? 1 : 0, &readable, nullptr, nullptr, &limit, &usual);
    if (ready < 0 && errno == EBADF) open_ = false;  // standard input was closed from the start
    sigprocmask(SIG_SETMASK, &usual, nullptr);
    if (ready <= 0) return;

    char text[4096];
    const ssize_t size = read(STDIN_FILENO, text, sizeof(text));
    if (size < 0 && inBackground()) return;  // the program went to the background during the wait
    open_ = size > 0;
    for (const char c : open_ ? std::string_view(text, size) : "\n") take(c, f);  // "\n" ends an incomplete last line
  }

 private:
  template <class F>
  void take(char c, F& f) {
    if (c == '\n') {
      if (line_.size() <= kLongestLine) f(line_);
      line_.clear();
    } else if (line_.size() <= kLongestLine) {
      line_ += c;
      if (line_.size() > kLongestLine)
        Lumo::report("a line of more than " + std::to_string(kLongestLine) + " characters is left out");
    }
  }

  const sigset_t signals_ = catchSignals();
  bool open_ = true;
  std::string line_;
};

// When standard output can't be written any more, answers are dropped and the agents go on.
void print(const std::string& answer) {
  if (answer.empty() || std::ferror(stdout)) return;
  std::fputs(answer.c_str(), stdout);
  if (answer.back() != '\n') std::putchar('\n');
  printed = 1;
  if (std::ferror(stdout)) Lumo::report(std::string("can't write to the output any more: ") + std::strerror(errno));
}

void printCommands(Zok::IoctlDrvFab& driver) {
  for (const auto& command : driver.takeCommands()) print("driver: " + command);
}

void run(AgentBase::Host& host, Input& input) {
  Zok::TaskScheduler& scheduler = *host.scheduler();
  while (!stopped) {
    scheduler.currentTimeIs(realTime());
    const bool busy = scheduler.runNext();
    printCommands(*host.driver());
    input.wait(busy ? 0 : scheduler.nextDue() - realTime(), [&](const std::string& line) {
      scheduler.currentTimeIs(realTime());  // the wait for this line may have been long
      print(execute(host, line).value_or(""));
    });
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 2 && std::strcmp(arguments[1], "--help") == 0) {
    std::printf(kUsage, AgentBase::kLines);
    return 0;
  }
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  std::signal(SIGPIPE, SIG_IGN);
  std::signal(SIGTTIN, SIG_IGN);  // a read in the background of a terminal fails, and doesn't stop the agents
  Input input;
  bool done = true;
  Lumo::Ptr<Zok::IoctlDrvFab> driver;
  {
    AgentBase::Host host;
    driver = host.driver();
    host.scheduler()->sliceTimeIs(kSlice);
    host.scheduler()->currentTimeIs(realTime());
    for (int i = 1; done && i < count; ++i) {
      const auto answer = execute(host, arguments[i]);
      done = answer.has_value();
      print(answer.value_or(""));
    }
    if (done) run(host, input);
  }
  printCommands(*driver);
  return done ? 0 : 1;
}
