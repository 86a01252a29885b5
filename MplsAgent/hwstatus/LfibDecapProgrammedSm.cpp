/*
 * Runs a delay queue between the programmable triples and the programmed links. A new triple
 * enters waiting_ and dueTimes_ together, and a single timer, set for the earliest due time, moves
 * the due ones to the programmed status. A triple that disappears is taken out of both the queue
 * and the status. These paths end in scheduleDecapProgrammingTimerTask(), which sets the timer and
 * also decides whether the initial sync is complete.
 */
#include "MplsAgent/hwstatus/LfibDecapProgrammedSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibDecapProgrammedSm");

LfibDecapProgrammedSm::LfibDecapProgrammedSm(Ptr<const LfibRouteKeyViaSetKeyViaKeyColl> programmable,
                                             Ptr<const Zok::Backlog> firstPass,
                                             Ptr<LfibDecapProgrammedStatus> decapProgrammedStatus,
                                             Ptr<Zok::TaskScheduler> scheduler)
    : programmable_(std::move(programmable)),
      firstPass_(std::move(firstPass)),
      decapProgrammedStatus_(std::move(decapProgrammedStatus)),
      timer_(this, std::move(scheduler), "DecapProgrammingTimerTask", [this] { handleDecapProgrammingTimerTask(); }) {
  watch<LfibRouteKeyViaSetKeyViaKeyColl::routeKeyViaSetKeyViaKeyAttr>(
      programmable_, [this](const Triple& triple) { handleRouteKeyViaSetKeyViaKey(triple); });
  watch<Zok::Backlog::emptyAttr>(firstPass_, [this] { handleFirstPass(); });
}

void LfibDecapProgrammedSm::handleInitialized() {
  TRACE_HANDLER();
  for (const Triple& triple : programmable_->routeKeyViaSetKeyViaKey()) handleRouteKeyViaSetKeyViaKey(triple);
  handleFirstPass();
}

// If the first pass ends at 10 s, the sync time is 12 s. A triple that came at 9.5 s is due at
// 11.5 s and holds the sync up; one that comes at 10.3 s is due at 12.3 s and does not.
void LfibDecapProgrammedSm::handleFirstPass() {
  if (!firstPass_->empty()) return;
  initialSyncCompleteTime_ = now() + defaultDecapProgrammingDelay;
  scheduleDecapProgrammingTimerTask();
}

void LfibDecapProgrammedSm::handleRouteKeyViaSetKeyViaKey(const Triple& triple) {
  TRACE_HANDLER(triple.routeKey, triple.viaSetKey, triple.viaKey);
  if (!programmable_->routeKeyViaSetKeyViaKeyHas(triple)) {
    // The triple is either still waiting or already programmed, so both places are cleared. If it
    // returns, its delay starts afresh: in at 5 s, gone at 6.5 s and back at 7 s, it is due at 9
    // s.
    stopWaiting(triple);
    decapProgrammedStatus_->programmed.linkDel(triple.routeKey, {triple.viaSetKey, triple.viaKey});
  } else if (dueTimes_.find(triple)) {
    TRACE_AT(5, "routeKeyViaSetKeyViaKey already scheduled for programming");
  } else {
    const Kiv::Seconds due = now() + defaultDecapProgrammingDelay;
    dueTimes_.insert({triple, due});
    waiting_.emplace(due, triple);
  }
  scheduleDecapProgrammingTimerTask();
}

void LfibDecapProgrammedSm::handleDecapProgrammingTimerTask() {
  TRACE_HANDLER();
  while (!waiting_.empty()) {
    // This has to be a copy, because stopWaiting() erases the element from waiting_ and the triple
    // is still used after that.
    const auto [due, triple] = *waiting_.begin();
    if (due > now()) {
      TRACE_AT(5, "Remaining routeKeyViaSetKeyViaKeys not ready to program");
      break;
    }
    stopWaiting(triple);
    decapProgrammedStatus_->programmed.linkIs(triple.routeKey, {triple.viaSetKey, triple.viaKey});
    // Asked only after a triple has been handled, so a run that finds one due makes progress even
    // if it must yield at once. The call at the end then sees to the rest.
    if (timer_.taskScheduler()->taskShouldYield()) {
      TRACE_AT(5, "Yielded");
      break;
    }
  }
  TRACE_AT(5, "Task ended, work remaining: {}", waiting_.size());
  scheduleDecapProgrammingTimerTask();
}

void LfibDecapProgrammedSm::scheduleDecapProgrammingTimerTask() {
  const Kiv::Seconds first = waiting_.empty() ? Kiv::kNever : waiting_.begin()->first;
  if (waiting_.empty()) {
    TRACE_AT(5, "Unscheduling task");
    timer_.stopTimerTask();
  } else {
    TRACE_AT(5, "Schedule task with delay: {}", first - now());
    // The timer is only moved forward to an earlier time. If the first triple has left, the timer
    // may run too soon; it then finds nothing due and comes back here.
    if (first < timer_.currentExpirationTime()) timer_.expirationTimeIs(std::max(first, now()));
  }
  // With nothing waiting, `first` is kNever and the sync completes at once, but not before the
  // first pass has ended, as initialSyncCompleteTime_ is then kNever too. The comparison is
  // strict, so a triple due exactly at the sync time is still waited for.
  if (first > initialSyncCompleteTime_) decapProgrammedStatus_->initialSyncCompleteIs(true);
}

void LfibDecapProgrammedSm::stopWaiting(const Triple& triple) {
  if (const auto due = dueTimes_.take(triple)) waiting_.erase({due->value, triple});
}

}  // namespace MplsAgent
