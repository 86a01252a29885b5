/*
 * Sets the four cleanup flags together and does not clear them again. Both timers, the backlog and
 * the MPLS setting lead to processLfibSplitCleanup(), which decides anew each time whether it is
 * still too early. Once it has acted, both timers are stopped, so a later call has nothing to wait
 * for.
 */
#include "MplsAgent/split/LfibSplitCleanupSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibSplitCleanupSm", Trace::HandlerName::brief);

LfibSplitCleanupSm::LfibSplitCleanupSm(Ptr<const Mpls::Config> mplsConfig, Ptr<const Zok::Backlog> backlog,
                                       Ptr<LfibSplitCleanup> cleanup, const Ptr<Zok::TaskScheduler>& scheduler,
                                       const Ptr<Zok::SweepGate>& sweepGate)
    : mplsConfig_(std::move(mplsConfig)),
      backlog_(std::move(backlog)),
      cleanup_(std::move(cleanup)),
      cleanupTimerTask_(this, scheduler, sweepGate, "LfibSplitCleanupSm", [this] { processLfibSplitCleanup(); }),
      limitTask_(this, scheduler, sweepGate, "LfibSplitCleanupSm", [this] { processLfibSplitCleanup(); }) {
  watch<Mpls::Config::mplsRoutingAttr>(mplsConfig_, [this] { processLfibSplitCleanup(); });
  watch<Zok::Backlog::emptyAttr>(backlog_, [this] {
    if (limitTask_.pending()) processLfibSplitCleanup();
  });
}

void LfibSplitCleanupSm::handleInitialized() {
  TRACE_HANDLER();
  // Both timers must be started before the first check, which would otherwise find none pending
  // and allow the removal at once.
  cleanupTimerTask_.start(cleanupTimerDelay);
  limitTask_.start(longestDelay);
  processLfibSplitCleanup();
}

void LfibSplitCleanupSm::processLfibSplitCleanup() {
  TRACE_HANDLER();
  // With MPLS on, a backlog already empty at 3 seconds means cleanup at 5, one that empties at 20
  // means cleanup at 20, and one that stays filled means cleanup at 60.
  const bool early = cleanupTimerTask_.pending() || (limitTask_.pending() && !backlog_->empty());
  if (mplsConfig_->mplsRouting() && early) return;
  cleanupTimerTask_.stop();
  limitTask_.stop();
  TRACE_DECISION("Initiating cleanup");
  cleanup_->cleanRoutesIs(true);
  cleanup_->cleanViaSetsIs(true);
  cleanup_->cleanViasIs(true);
  cleanup_->cleanDot1qVlanIs(true);
}

}  // namespace MplsAgent
