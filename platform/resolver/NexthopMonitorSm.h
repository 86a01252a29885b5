#pragma once
#include <deque>
#include <optional>

#include "platform/kiv/StateMachine.h"
#include "platform/lumo/Assert.h"
#include "platform/resolver/NexthopBacklog.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/WalkQueue.h"

namespace Routing {
using Lumo::Ptr;

// Puts into the backlog each address whose answer changes, at once, and each whose vias change, in slices of the event
// loop. What stands at the start is not reported. A derived machine knows where the vias behind the answers lie.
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
  using Addresses = Kiv::Collection<Kiv::SetMember<Zonet::IpGenAddr>>;
  // The addresses whose answers name the same vias.
  struct Users {
    ViasId viasId;
    bool waiting = false;  // in changed_
    Addresses addresses;
    const ViasId& key() const { return viasId; }
  };

  void handleInitialized() override;
  void handleFormerAnswer(const Zonet::IpGenAddr& address);
  void handleAnswer(const Zonet::IpGenAddr& address, const NexthopStatusEntry* before);
  void handleRequest(const Zonet::IpGenAddr& address);
  bool isAsked(const Zonet::IpGenAddr& address) const { return !asked_ || asked_->nexthopHas(address); }
  void join(ViasId id, const Zonet::IpGenAddr& address);
  void leave(ViasId id, const Zonet::IpGenAddr& address);
  void reportUsers();
  bool findNextUsers();

  const Ptr<const NexthopVrfStatus> status_;
  const Ptr<NexthopBacklog> backlog_;
  const Ptr<const NexthopVrfConfig> asked_;
  Kiv::Collection<Users> users_;
  std::deque<ViasId> changed_;
  std::optional<Addresses::Walk> reporting_;
  Zok::WorkTask task_;
  // Over the answers that were there at the start, and the vias that change meanwhile.
  Zok::WalkQueue formerAnswers_;
  Kiv::Collection<Kiv::SetMember<ViasId>> changedEarly_;
};

}  // namespace Routing
