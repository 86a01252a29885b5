#include "MplsAgent/split/LfibSplitCleanupSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibSplitCleanupSm", Trace::HandlerName::brief);

LfibSplitCleanupSm::LfibSplitCleanupSm(Ptr<const Mpls::Config> mplsConfig, Ptr<const Zok::Backlog> backlog,
                                       Ptr<LfibSplitCleanup> cleanup, const Ptr<Zok::TaskScheduler>& scheduler)
    : mplsConfig_(std::move(mplsConfig)),
      backlog_(std::move(backlog)),
      cleanup_(std::move(cleanup)),
      cleanupTimerTask_(this, scheduler, "LfibSplitCleanupSm", [this] { processLfibSplitCleanup(); }),
      limitTask_(this, scheduler, "LfibSplitCleanupSm", [this] { processLfibSplitCleanup(); }) {
  watch<Mpls::Config::mplsRoutingAttr>(mplsConfig_, [this] { processLfibSplitCleanup(); });
  watch<Zok::Backlog::emptyAttr>(backlog_, [this] {
    if (limitTask_.taskScheduled()) processLfibSplitCleanup();
  });
}

void LfibSplitCleanupSm::handleInitialized() {
  TRACE_HANDLER();
  cleanupTimerTask_.scheduleTaskDelay(cleanupTimerDelay);
  limitTask_.scheduleTaskDelay(longestDelay);
  processLfibSplitCleanup();
}

void LfibSplitCleanupSm::processLfibSplitCleanup() {
  TRACE_HANDLER();
  const bool early = cleanupTimerTask_.taskScheduled() || (limitTask_.taskScheduled() && !backlog_->empty());
  if (mplsConfig_->mplsRouting() && early) return;
  cleanupTimerTask_.stopTimerTask();
  limitTask_.stopTimerTask();
  TRACE_DECISION("Initiating cleanup");
  cleanup_->cleanRoutesIs(true);
  cleanup_->cleanViaSetsIs(true);
  cleanup_->cleanViasIs(true);
  cleanup_->cleanDot1qVlanIs(true);
}

}  // namespace MplsAgent
