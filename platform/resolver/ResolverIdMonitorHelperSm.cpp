/*
 * Keeps for each resolver id the addresses whose answers name it, so that one change of vias can
 * be turned into backlog entries for its users. A changed answer is reported at once; changed vias
 * queue their id in changed_, and task_ works through the queue in slices. Answers present at the
 * start are joined by the walk in formerAnswers_, and changedEarly_ remembers the ids whose vias
 * change before that walk ends.
 */
#include "platform/resolver/ResolverIdMonitorHelperSm.h"

namespace Routing {

ResolverIdMonitorHelperSm::ResolverIdMonitorHelperSm(const Lumo::String& client, Ptr<const NexthopVrfStatus> status,
                                                     Ptr<NexthopBacklog> backlog,
                                                     Ptr<const NexthopResolverVrfForwardingStatus> forwardingStatus,
                                                     Ptr<Zok::TaskScheduler> scheduler)
    : status_(std::move(status)),
      backlog_(std::move(backlog)),
      task_(this, scheduler, client + "-ResolverIdMonitor", [this] { reportUsers(); }),
      formerAnswers_(this, scheduler, client + "-ResolverIdMonitor") {
  watch<NexthopVrfStatus::nexthopAttr>(
      status_,
      [this](const Zonet::IpGenAddr& address, const NexthopStatusEntry* before) { handleAnswer(address, before); });
  watch<NexthopResolverVrfForwardingStatus::nexthopResolverIdViaAttr>(forwardingStatus,
                                                                      [this](const ResolverId& id) { handleVias(id); });
}

void ResolverIdMonitorHelperSm::handleInitialized() {
  formerAnswers_.add(
      status_->nexthop(), [this](const auto& answer) { handleFormerAnswer(answer.k); },
      [this] { changedEarly_.clear(); });
}

// Reads the answer as it is when the walk arrives, which may be newer than the one at the start.
// Joining twice does no harm, as join checks for the address first.
void ResolverIdMonitorHelperSm::handleFormerAnswer(const Zonet::IpGenAddr& address) {
  const ResolverId id = status_->nexthop(address).resolverId;
  join(id, address);
  if (changedEarly_.find(id)) backlog_->backlogIs(address);
}

void ResolverIdMonitorHelperSm::handleAnswer(const Zonet::IpGenAddr& address, const NexthopStatusEntry* before) {
  const ResolverId now = status_->nexthop(address).resolverId;
  // If only the metric or another field changed, the id is the same and the address keeps its
  // place; it is still reported below.
  if (before && before->resolverId != now) leave(before->resolverId, address);
  join(now, address);
  backlog_->backlogIs(address);
}

void ResolverIdMonitorHelperSm::handleVias(const ResolverId& id) {
  if (!formerAnswers_.empty() && !changedEarly_.find(id)) changedEarly_.insert({id});
  Users* users = users_.find(id);
  // An id that waits already needs no second place in the queue: its addresses are still to be
  // reported, and the client reads the vias only after that.
  if (!users || users->waiting) return;
  users->waiting = true;
  changed_.push_back(id);
  task_.scheduleTask();
}

void ResolverIdMonitorHelperSm::join(const ResolverId& id, const Zonet::IpGenAddr& address) {
  // Id 0 never has vias, so there is no change to report to its addresses.
  if (!id) return;
  Users* users = users_.find(id);
  if (!users) users = users_.insert({.resolverId = id});
  if (!users->addresses.find(address)) users->addresses.insert({address});
}

void ResolverIdMonitorHelperSm::leave(const ResolverId& id, const Zonet::IpGenAddr& address) {
  Users* users = users_.find(id);
  if (!users) return;
  users->addresses.take(address);
  if (users->addresses.size() == 0) users_.take(id);
}

void ResolverIdMonitorHelperSm::reportUsers() {
  while (findNextUsers()) {
    const Zonet::IpGenAddr address = (*reporting_)->k;
    reporting_->next();
    backlog_->backlogIs(address);
    // Asked after a report and not before, so each run gets at least one address done. reporting_
    // keeps the place for the next run.
    if (task_.taskScheduler()->taskShouldYield()) return task_.scheduleTask();
  }
}

// Goes on to the next resolver id when all addresses of the last one have been reported; false when none is left.
bool ResolverIdMonitorHelperSm::findNextUsers() {
  while (!reporting_ || !reporting_->valid()) {
    reporting_.reset();
    if (changed_.empty()) return false;
    Users* users = users_.find(changed_.front());
    changed_.pop_front();
    // The last address may have left the id while it waited; handleAnswer reported it then.
    if (!users) continue;
    // Cleared before the first address is reported: if the vias change again halfway, the id is
    // queued anew and the addresses already passed are reported once more.
    users->waiting = false;
    reporting_.emplace(users->addresses);
  }
  return true;
}

}  // namespace Routing
