/*
 * Keeps in users_ which addresses hang on which vias, and fills the backlog from that. A changed
 * answer is reported at once by handleAnswer, while changed vias go through changedVias_, which
 * spreads over their users. Answers present at the start are linked by a walk that
 * handleInitialized begins; until it ends, changedEarly_ makes up for links not yet made.
 */
#include "platform/resolver/NexthopMonitorSm.h"

namespace Routing {

NexthopMonitorSm::NexthopMonitorSm(const Lumo::String& taskName, Ptr<const NexthopVrfStatus> status,
                                   Ptr<NexthopBacklog> backlog, const Ptr<Zok::TaskScheduler>& scheduler,
                                   Ptr<const NexthopVrfConfig> asked)
    : status_(std::move(status)),
      backlog_(std::move(backlog)),
      asked_(std::move(asked)),
      changedVias_(this, scheduler, taskName, users_,
                   [this](ViasId, const Zonet::IpGenAddr& address) { backlog_->backlogIs(address); }),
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
  // The vias may have changed before this address was linked, when the fan-out could not find it.
  // If id 7 changes while the walk has yet to reach an address that names 7, the address is
  // reported here.
  if (changedEarly_.find(id)) backlog_->backlogIs(address);
}

void NexthopMonitorSm::handleAnswer(const Zonet::IpGenAddr& address, const NexthopStatusEntry* before) {
  const bool asked = isAsked(address);
  const ViasId now = asked ? viasIdOf(status_->nexthop(address)) : ViasId();
  // An address that moves from id 7 to 8 must lose its link to 7, or later changes of 7 would
  // still report it. One that is not asked for has the empty id as `now`, so it is unlinked and
  // not linked again.
  if (before && viasIdOf(*before) != now) users_->linkDel(viasIdOf(*before), address);
  join(now, address);
  if (asked) backlog_->backlogIs(address);
}

void NexthopMonitorSm::handleRequest(const Zonet::IpGenAddr& address) {
  const ViasId id = viasIdOf(status_->nexthop(address));
  if (isAsked(address))
    join(id, address);
  else
    users_->linkDel(id, address);
}

void NexthopMonitorSm::handleVias(ViasId id) {
  if (!formerAnswers_.empty()) changedEarly_.add({id});
  changedVias_.add(id);
}

void NexthopMonitorSm::join(ViasId id, const Zonet::IpGenAddr& address) {
  if (id) users_->linkIs(id, address);
}

}  // namespace Routing
