#pragma once
#include "platform/kiv/StateMachine.h"
#include "platform/lumo/Assert.h"
#include "platform/resolver/NexthopBacklog.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/FanOut.h"

namespace Routing {
using Lumo::Ptr;

// Puts into the backlog each address whose answer or whose vias change. Where many addresses share the vias, that is
// done in slices of the event loop. Answers that are there at the start are not reported. The derived machine knows
// which field of an answer names its vias, and watches their table.
class NexthopMonitorSm : public Kiv::StateMachine {
 protected:
  // The name of an answer's vias: an adjacency's id or a resolver id. The default names none.
  struct ViasId {
    uint64_t value = 0;
    KIV_FIELDS(ViasId, value)
  };

  // `asked`: for a client that reads the answers to another client. Only the addresses in `asked` are reported.
  NexthopMonitorSm(const Lumo::String& taskName, Ptr<const NexthopVrfStatus> status, Ptr<NexthopBacklog> backlog,
                   const Ptr<Zok::TaskScheduler>& scheduler, Ptr<const NexthopVrfConfig> asked = nullptr);

  virtual ViasId viasIdOf(const NexthopStatusEntry& answer) const = 0;
  // To be called by the derived machine when vias have come, changed or gone.
  void handleVias(ViasId id);

 private:
  using Users = Kiv::Relation<ViasId, Zonet::IpGenAddr>;

  void handleInitialized() override;
  void handleFormerAnswer(const Zonet::IpGenAddr& address);
  void handleAnswer(const Zonet::IpGenAddr& address, const NexthopStatusEntry* before);
  void handleRequest(const Zonet::IpGenAddr& address);
  bool isAsked(const Zonet::IpGenAddr& address) const { return !asked_ || asked_->nexthopHas(address); }
  void join(ViasId id, const Zonet::IpGenAddr& address);

  const Ptr<const NexthopVrfStatus> status_;
  const Ptr<NexthopBacklog> backlog_;
  const Ptr<const NexthopVrfConfig> asked_;
  const Ptr<Users> users_ = Lumo::make<Users>("users");  // the addresses whose answers name the vias
  Zok::FanOut<ViasId, Zonet::IpGenAddr> changedVias_;
  // The walk that adds the answers of the start to users_, and the vias that change before it ends: only the walk finds
  // all of their addresses.
  Zok::WalkQueue formerAnswers_;
  Kiv::Set<ViasId> changedEarly_;
};

}  // namespace Routing
