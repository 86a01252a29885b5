#include "platform/fib/FecModeSm.h"

#include <gtest/gtest.h>

#include "platform/lumo/Report.h"

namespace {
using L3::FecMode;

TEST(FecModeSm, FollowsTheConfigurationAndAsksForARestartWhileTheModeIsAnother) {
  const auto config = Lumo::make<L3::Config>();
  const auto status = Lumo::make<Memtab::Fib::FecModeStatus>("fms");
  config->fecModeIs(FecMode::unified);
  const auto follower = Kiv::machine<Ira::FecModeSm>(config, status);
  const auto restart = Kiv::machine<Ira::FecModeRestartSm>(status);
  EXPECT_EQ(status->fecMode(), FecMode::unified);

  Lumo::ReportedLines lines;
  config->fecModeIs(FecMode::separate);
  EXPECT_EQ(status->fecMode(), FecMode::separate);
  EXPECT_EQ(lines.take(), std::vector<std::string>{
                              "error FIB_FEC_MODE_CHANGED: The FEC mode is now separate.  The agent still reads the "
                              "adjacencies of the mode in which it started.  Restart the agent."});
  config->fecModeIs(FecMode::unified);
  EXPECT_EQ(lines.take(), std::vector<std::string>{});

  const auto unconfigured = Lumo::make<Memtab::Fib::FecModeStatus>("fms");
  Kiv::machine<Ira::FecModeSm>(nullptr, unconfigured);
  EXPECT_EQ(unconfigured->fecMode(), FecMode::separate);
}

}  // namespace
