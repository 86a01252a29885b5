/*
 * Counts waiting work and derives `empty` from the count: raise() clears it at once, while lower()
 * leaves it to a scheduled settle().
 */
#include "platform/zok/Backlog.h"

namespace Zok {

Backlog::Backlog(const Ptr<TaskScheduler>& scheduler)
    : settleTask_(nullptr, scheduler, "Backlog", [this] { settle(); }) {}

Ptr<TaskScheduler> Backlog::scheduler() {
  return Lumo::make<TaskScheduler>(*settleTask_.taskScheduler(), Ptr<Backlog>(this));
}

void Backlog::raise() {
  if (count_++) return;
  const Ptr<Backlog> self(this);  // a reaction to `empty` may release this backlog
  // Only the first piece of work is passed on, so three pieces here count as one in the outer
  // backlog.
  if (const auto& outer = settleTask_.taskScheduler()->backlog_) outer->raise();
  emptyIs(false);
}

void Backlog::lower() {
  if (--count_) return;
  settleTask_.scheduleTask();
  if (const auto& outer = settleTask_.taskScheduler()->backlog_) outer->lower();
}

void Backlog::settle() {
  const Ptr<Backlog> self(this);
  // New work may have come since the task was scheduled, so the count decides.
  emptyIs(count_ == 0);
}

}  // namespace Zok
