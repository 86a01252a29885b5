#pragma once
#include "platform/kiv/StateMachine.h"
#include "platform/lumo/Assert.h"
#include "platform/resolver/NexthopBacklog.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/FanOut.h"

namespace Routing {
using Lumo::Ptr;

// Puts into the backlog each address whose answer changes, and each whose vias change; where many share these, in
// slices of the event loop. What stands at the start is not reported. A derived machine knows where the vias behind the
// answers lie.
class NexthopMonitorSm : public Kiv::StateMachine {
 protected:
  // By which answers name their vias. The default names none.
  struct ViasId {
    uint64_t value = 0;
    KIV_FIELDS(ViasId, value)
  };

  // asked: for a client that reads the answers to somebody else. All but these addresses are passed over.
  NexthopMonitorSm(const Lumo::String& taskName, Ptr<const NexthopVrfStatus> status, Ptr<NexthopBacklog> backlog,
                   const Ptr<Zok::TaskScheduler>& scheduler, Ptr<const NexthopVrfConfig> asked = nullptr);

  virtual ViasId viasIdOf(const NexthopStatusEntry& answer) const = 0;
  // They have come, changed or gone.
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
  // Over the answers that were there at the start, and the vias that change meanwhile.
  Zok::WalkQueue formerAnswers_;
  Kiv::Set<ViasId> changedEarly_;
};

}  // namespace Routing
