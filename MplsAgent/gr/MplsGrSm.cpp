/*
 * Drives two restart stages from the request in doStage() to the completion reported through
 * stagesHelper_. Starting a stage raises a flag in the shared MplsGrState, which the input
 * machines watch. The producers' progress comes back through the watches set up here, and
 * calculateProgression() then tests whether a started stage can finish. The first stage waits for
 * the tunnel producers, the second for all producers and an empty output backlog.
 */
#include "MplsAgent/gr/MplsGrSm.h"

#include "MplsAgent/gr/InputReadySm.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsGrSm");

using Mpls::LibProducerGrState;
using Mpls::LFib::Source;

MplsGrSm::MplsGrSm(Ptr<AgentBase::StagesHelper> stagesHelper, Ptr<MplsGrState> grState,
                   Ptr<const Memtab::Fib::RouteTable> routeStatus, Memtab::Fib::Adjacencies adjacencies,
                   Ptr<const Zok::Backlog> outputBacklog, Ptr<Zok::TaskScheduler> scheduler)
    : stagesHelper_(std::move(stagesHelper)),
      grState_(std::move(grState)),
      routeStatus_(std::move(routeStatus)),
      adjacencies_(std::move(adjacencies)),
      outputBacklog_(std::move(outputBacklog)),
      producersChangedTask_(this, std::move(scheduler), "MplsGrSm", [this] { calculateProgression(); }) {
  using Lib = MplsGrState::libProducerGrCollAttr;
  using Lfib = MplsGrState::lfibProducerGrCollAttr;
  // A change in the set of producers can itself finish a stage, for example when the last unready
  // one is removed. The recalculation is left to a task instead of running within the notice.
  const auto handleProducers = [this](Source) { producersChangedTask_.scheduleTask(); };
  const auto handleLink = [this](Source source) { handleLfibGenSmReady(source); };
  watch<Lib>(grState_, handleProducers);
  watch<Lfib>(grState_, handleProducers);
  watch<Lib, LibProducerGrState::fibSmReadyAttr>(grState_, handleLink);
  watch<Lib, LibProducerGrState::lfibGenSmBacklogEmptyAttr>(grState_, handleLink);
  watch<Lfib, Mpls::LfibProducerGrState::inputReadyAttr>(grState_, [this](Source) { calculateProgression(); });
  watch<Zok::Backlog::emptyAttr>(outputBacklog_, [this] {
    // The backlog counts for the second stage alone, so its notices are ignored until that stage
    // has started.
    if (outputBacklog_->empty() && grState_->systemLfibReadyStart()) calculateProgression();
  });
}

void MplsGrSm::handleInitialized() {
  if (!stagesHelper_ || !grState_) Lumo::fatal("stagesHelper() && grState()");
}

void MplsGrSm::doStage(const std::string& stage) {
  TRACE_HANDLER("stageClass: {}, stage: {}", kSwitchover, stage);
  if (!grState_->ssoGracefulRestart()) Lumo::fatal("grState()->ssoGracefulRestart()");
  if (stage == kTunnelTablesReady) {
    grState_->tunnelTablesReadyStartIs(true);
    // Created once, so a repeated request for the stage keeps the latches that are already
    // running.
    if (!memtabFibReadySm_) memtabFibReadySm_ = Kiv::machine<MemtabFibReadySm>(grState_, routeStatus_, adjacencies_);
  } else {
    LUMO_ASSERT(stage == kSystemLfibReady);
    grState_->systemLfibReadyStartIs(true);
  }
  // The producers may all be ready by now, in which case no further notice need come and the stage
  // has to complete from here.
  calculateProgression();
}

// Within the notice of lfibGenSmReady, LfibGenSm writes tunnelTableSeqNum. Only then may a stage be completed.
void MplsGrSm::handleLfibGenSmReady(Source source) {
  const auto producer = grState_->libProducerGrColl(source);
  // The source may have no entry in the collection, hence the null test. lfibGenSmReady is only
  // ever raised here: a backlog that fills again later does not withdraw it.
  if (!producer || producer->lfibGenSmReady() || !producer->fibSmReady() || !producer->lfibGenSmBacklogEmpty()) return;
  TRACE_DECISION("Marking the lfibGenSmReady as true for source {}", source);
  producer->lfibGenSmReadyIs(true);
  calculateProgression();
}

// The completion flags keep a finished stage from being reported again. One pass can complete both
// stages, the tunnel stage first.
void MplsGrSm::calculateProgression() {
  if (!grState_->tunnelTablesReadyCompletion()) calculateTunnelReadyProgression();
  if (!grState_->systemLfibReadyCompletion()) calculateSystemLfibProgression();
}

void MplsGrSm::calculateTunnelReadyProgression() {
  TRACE_HANDLER();
  if (!grState_->tunnelTablesReadyStart()) {
    TRACE_DECISION("TunnelTablesReady stage has not started yet");
  } else if (libProducersReady(/*onlyOfTunnels=*/true)) {
    // Raised before the report, so a recalculation set off by doStageComplete() skips this stage.
    grState_->tunnelTablesReadyCompletionIs(true);
    stagesHelper_->doStageComplete(kTunnelTablesReady);
  }
}

// Within the notice of systemLfibReadyCompletion, LfibSplitGrSm writes the outputs' sequence numbers into MplsGrState.
// Only then are other agents told that the stage is complete.
void MplsGrSm::calculateSystemLfibProgression() {
  TRACE_HANDLER();
  bool lfibProducersReady = true;
  for (const auto& producer : grState_->lfibProducerGrColl()) lfibProducersReady &= producer.inputReady();
  if (!grState_->systemLfibReadyStart()) {
    TRACE_DECISION("SystemLfibReady stage has not started yet");
  } else if (!libProducersReady(/*onlyOfTunnels=*/false)) {
    TRACE_DECISION("lib producers not ready yet");
  } else if (!lfibProducersReady) {
    TRACE_DECISION("lfib producers not ready yet");
  } else if (!outputBacklog_->empty()) {
    TRACE_DECISION("routes are on their way to the outputs");
  } else {
    grState_->systemLfibReadyCompletionIs(true);
    stagesHelper_->doStageComplete(kSystemLfibReady);
    grState_->ssoGrDoneIs(true);
  }
}

// An unready producer whose tunnelProducer() is false is passed over for the first stage but holds
// back the second. An empty collection counts as ready.
bool MplsGrSm::libProducersReady(bool onlyOfTunnels) const {
  for (const LibProducerGrState& producer : grState_->libProducerGrColl())
    if (!producer.lfibGenSmReady() && (producer.tunnelProducer() || !onlyOfTunnels)) return false;
  return true;
}

}  // namespace MplsAgent
