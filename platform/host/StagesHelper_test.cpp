#include "platform/host/StagesHelper.h"

#include <gtest/gtest.h>

#include "platform/host/Host.h"
#include "platform/kiv/Cell.h"

namespace StagesTest {
std::string events;

// Completes "one" when it comes, and "two" only on request. It remembers to be started as after a switchover.
class Staged final : public AgentBase::CAgent {
 public:
  explicit Staged(std::string name) : CAgent(std::move(name)) { running = this; }

  void doInit() override {
    corestore()->mount<Agent::StartupStatus>(Cell::path("agent/startupStatus/" + name(), 0), Kiv::Access::write);
    corestore()->mount<Stage::AgentStatus>(Cell::path("stageAgentStatus/switchover/" + name(), 0), Kiv::Access::write);
  }
  void doMountsComplete() override {
    corestore()
        ->entity<Agent::StartupStatus>(Cell::path("agent/startupStatus/" + name(), 0))
        ->nextStartupModeIs(Agent::StartupMode::switchover);
    const auto& record = *startupRecord();
    if (record.startMode() != Agent::StartupMode::switchover || record.state() == Agent::StartupState::settled) {
      events += "normal ";
      return;
    }
    stages = Lumo::make<AgentBase::StagesHelper>(
        "switchover", corestore()->entity<Stage::AgentStatus>(Cell::path("stageAgentStatus/switchover/" + name(), 0)),
        this);
    for (const char* stage : {"one", "two", "three"}) stages->waitForStage(stage);
    events += "waits ";
  }
  void doStage(const std::string& stageClass, const std::string& stage) override {
    EXPECT_EQ(stageClass, "switchover");
    events += stage + (stages->stageComplete(stage) ? "(again) " : " ");
    if (stage != "two") stages->doStageComplete(stage);
  }

  static Staged* running;
  Kiv::Ptr<AgentBase::StagesHelper> stages;
};
Staged* Staged::running = nullptr;
}  // namespace StagesTest

KIV_TYPE(StagesTest::Staged)

namespace {
using StagesTest::Staged, StagesTest::events;

TEST(StagesHelper, AnAgentStartsInStagesUntilItsSwitchoverIsOver) {
  AgentBase::Host host;
  const auto happens = [&](auto action) {
    events.clear();
    action();
    host.scheduler()->runUntilIdle();
    return events;
  };
  const auto restart = [&] { host.stop("A"), host.start("A"); };

  EXPECT_EQ(happens([&] { host.start("A", "StagesTest::Staged"); }), "normal ");
  EXPECT_EQ(happens(restart), "normal ");
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(happens([&] { host.switchover(); }), "waits one two ");
    EXPECT_EQ(happens(restart), "waits one(again) two ");
    EXPECT_EQ(happens([] { Staged::running->stages->doStageComplete("two"); }), "three ");
    EXPECT_EQ(happens(restart), "normal ");
  }
}

TEST(StagesHelper, AnAgentThatNeverRanStartsNormally) {
  AgentBase::Host host;
  events.clear();
  host.start("A", "StagesTest::Staged");
  host.corestore()
      ->entity<Agent::StartupStatus>(Cell::path("agent/startupStatus/A", 0))
      ->nextStartupModeIs(Agent::StartupMode::cold);
  host.switchover();
  host.stop("A");
  host.start("A");
  host.scheduler()->runUntilIdle();
  EXPECT_EQ(events, "normal normal normal ");
}

}  // namespace
