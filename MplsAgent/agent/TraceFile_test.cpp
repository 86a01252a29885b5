/*
 * Opens a trace file under six settings of the three environment variables and checks which file
 * name appears. Each case sets or unsets all the variables itself and has a new working directory,
 * so nothing carries over from the case before.
 */
#include "MplsAgent/agent/TraceFile.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>

namespace {

TEST(TraceFile, IsNamedByTheEnvironment) {
  struct Case {
    const char *disable, *file, *folder;
    // Empty: no file may appear at all.
    std::string expected;
  };
  namespace fs = std::filesystem;
  const fs::path before = fs::current_path(),
                 folder = fs::path(testing::TempDir()) / ("traces" + std::to_string(getpid()));
  const std::string withProcess = "Mpls-" + std::to_string(getpid()) + ".rl";
  for (const Case& c : {Case{nullptr, nullptr, nullptr, withProcess}, Case{nullptr, nullptr, "logs", "Mpls.rl"},
                        Case{nullptr, "", nullptr, withProcess}, Case{nullptr, "my.rl", "logs", "my.rl"},
                        Case{nullptr, "my.rl", nullptr, "my.rl"}, Case{"", nullptr, nullptr, ""}}) {
    fs::create_directories(folder / "logs");
    fs::current_path(folder);
    const auto set = [](const char* name, const char* value) { value ? setenv(name, value, 1) : unsetenv(name); };
    set("RINGLOG_DISABLE", c.disable);
    set("RLFILE", c.file);
    set("RINGLOGDIR", c.folder);
    MplsAgent::openTraceFile("Mpls");
    std::vector<std::string> files;
    // RINGLOGDIR is relative here, so "logs" leads to the folder below the working directory.
    for (auto& entry : fs::directory_iterator(c.folder ? folder / c.folder : folder))
      if (entry.is_regular_file()) files.push_back(entry.path().filename());
    EXPECT_EQ(files, c.expected.empty() ? std::vector<std::string>{} : std::vector{c.expected});
    // The process leaves the folder before that is removed.
    fs::current_path(before);
    fs::remove_all(folder);
  }
}

}  // namespace
