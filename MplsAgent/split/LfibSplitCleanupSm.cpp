#include "MplsAgent/split/LfibSplitCleanupSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibSplitCleanupSm", Trace::HandlerName::brief);

LfibSplitCleanupSm::LfibSplitCleanupSm(Ptr<const Mpls::Config> mplsConfig, Ptr<LfibSplitCleanup> cleanup,
                                       Ptr<Zok::TaskScheduler> scheduler)
    : mplsConfig_(std::move(mplsConfig)),
      cleanup_(std::move(cleanup)),
      cleanupTimerTask_(this, std::move(scheduler), "LfibSplitCleanupSm", [this] { handleCleanupTimerTask(); }) {
  watch<Mpls::Config::mplsRoutingAttr>(mplsConfig_, [this] { processLfibSplitCleanup(); });
}

void LfibSplitCleanupSm::handleInitialized() {
  TRACE_HANDLER();
  cleanupTimerTask_.scheduleTaskDelay(cleanupTimerDelay);
  processLfibSplitCleanup();
}

// It may take longer to merge a million labels again. Those still to come must not be taken for left over.
void LfibSplitCleanupSm::handleCleanupTimerTask() {
  TRACE_HANDLER();
  const Zok::TaskScheduler& scheduler = *cleanupTimerTask_.taskScheduler();
  if (scheduler.nextDue() <= scheduler.currentTime()) cleanupTimerTask_.scheduleTaskDelay(busyDelay);
  processLfibSplitCleanup();
}

void LfibSplitCleanupSm::processLfibSplitCleanup() {
  TRACE_HANDLER();
  if (mplsConfig_->mplsRouting() && cleanupTimerTask_.taskScheduled()) return;
  cleanupTimerTask_.stopTimerTask();
  TRACE_DECISION("Initiating cleanup");
  cleanup_->cleanRoutesIs(true);
  cleanup_->cleanViaSetsIs(true);
  cleanup_->cleanViasIs(true);
  cleanup_->cleanDot1qVlanIs(true);
}

}  // namespace MplsAgent
