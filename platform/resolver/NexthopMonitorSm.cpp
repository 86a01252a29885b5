#include "platform/resolver/NexthopMonitorSm.h"

namespace Routing {

NexthopMonitorSm::NexthopMonitorSm(const Lumo::String& taskName, Ptr<const NexthopVrfStatus> status,
                                   Ptr<NexthopBacklog> backlog, const Ptr<Zok::TaskScheduler>& scheduler,
                                   Ptr<const NexthopVrfConfig> asked)
    : status_(std::move(status)),
      backlog_(std::move(backlog)),
      asked_(std::move(asked)),
      task_(this, scheduler, taskName, [this] { reportUsers(); }),
      formerAnswers_(this, scheduler, taskName) {
  watch<NexthopVrfStatus::nexthopAttr>(
      status_,
      [this](const Zonet::IpGenAddr& address, const NexthopStatusEntry* before) { handleAnswer(address, before); });
  watch<NexthopVrfConfig::nexthopAttr>(asked_, [this](const Zonet::IpGenAddr& address) { handleRequest(address); });
}

void NexthopMonitorSm::handleInitialized() {
  formerAnswers_.add(
      status_->nexthop(), [this](const auto& answer) { handleFormerAnswer(answer.k); },
      [this] { changedEarly_.clear(); });
}

void NexthopMonitorSm::handleFormerAnswer(const Zonet::IpGenAddr& address) {
  if (!isAsked(address)) return;
  const ViasId id = viasIdOf(status_->nexthop(address));
  join(id, address);
  if (changedEarly_.find(id)) backlog_->backlogIs(address);
}

void NexthopMonitorSm::handleAnswer(const Zonet::IpGenAddr& address, const NexthopStatusEntry* before) {
  const bool asked = isAsked(address);
  const ViasId now = asked ? viasIdOf(status_->nexthop(address)) : ViasId();
  if (before && viasIdOf(*before) != now) leave(viasIdOf(*before), address);
  join(now, address);
  if (asked) backlog_->backlogIs(address);
}

void NexthopMonitorSm::handleRequest(const Zonet::IpGenAddr& address) {
  const ViasId id = viasIdOf(status_->nexthop(address));
  if (isAsked(address))
    join(id, address);
  else
    leave(id, address);
}

void NexthopMonitorSm::handleVias(ViasId id) {
  if (!formerAnswers_.empty() && !changedEarly_.find(id)) changedEarly_.insert({id});
  Users* users = users_.find(id);
  if (!users || users->waiting) return;
  users->waiting = true;
  changed_.push_back(id);
  task_.scheduleTask();
}

void NexthopMonitorSm::join(ViasId id, const Zonet::IpGenAddr& address) {
  if (!id) return;
  Users* users = users_.find(id);
  if (!users) users = users_.insert({.viasId = id});
  if (!users->addresses.find(address)) users->addresses.insert({address});
}

void NexthopMonitorSm::leave(ViasId id, const Zonet::IpGenAddr& address) {
  Users* users = users_.find(id);
  if (!users) return;
  users->addresses.take(address);
  if (users->addresses.size() == 0) users_.take(id);
}

void NexthopMonitorSm::reportUsers() {
  while (findNextUsers()) {
    const Zonet::IpGenAddr address = (*reporting_)->k;
    reporting_->next();
    backlog_->backlogIs(address);
    if (task_.taskScheduler()->taskShouldYield()) return task_.scheduleTask();
  }
}

// Goes on to the next vias when all addresses of the last ones have been reported; false when none is left.
bool NexthopMonitorSm::findNextUsers() {
  while (!reporting_ || !reporting_->valid()) {
    reporting_.reset();
    if (changed_.empty()) return false;
    Users* users = users_.find(changed_.front());
    changed_.pop_front();
    if (!users) continue;
    users->waiting = false;
    reporting_.emplace(users->addresses);
  }
  return true;
}

}  // namespace Routing
