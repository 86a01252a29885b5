#pragma once
#include <deque>
#include <optional>

#include "platform/kiv/StateMachine.h"
#include "platform/lumo/Assert.h"
#include "platform/resolver/NexthopBacklog.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/zok/WalkQueue.h"

namespace Routing {
using Lumo::Ptr;

// Puts into the backlog each address whose answer changes, at once, and each whose resolver id's vias change, in slices
// of the event loop. What stands at the start is not reported.
class ResolverIdMonitorHelperSm final : public Kiv::StateMachine {
 public:
  ResolverIdMonitorHelperSm(const Lumo::String& client, Ptr<const NexthopVrfStatus> status, Ptr<NexthopBacklog> backlog,
                            Ptr<const NexthopResolverVrfForwardingStatus> forwardingStatus,
                            Ptr<Zok::TaskScheduler> scheduler);

 private:
  using Addresses = Kiv::Collection<Kiv::SetMember<Zonet::IpGenAddr>>;
  // The addresses whose answers name a resolver id.
  struct Users {
    ResolverId resolverId;
    bool waiting = false;  // in changed_
    Addresses addresses;
    const ResolverId& key() const { return resolverId; }
  };

  void handleInitialized() override;
  void handleFormerAnswer(const Zonet::IpGenAddr& address);
  void handleAnswer(const Zonet::IpGenAddr& address, const NexthopStatusEntry* before);
  void handleVias(const ResolverId& id);
  void join(const ResolverId& id, const Zonet::IpGenAddr& address);
  void leave(const ResolverId& id, const Zonet::IpGenAddr& address);
  void reportUsers();
  bool findNextUsers();

  const Ptr<const NexthopVrfStatus> status_;
  const Ptr<NexthopBacklog> backlog_;
  Kiv::Collection<Users> users_;
  std::deque<ResolverId> changed_;
  std::optional<Addresses::Walk> reporting_;
  Zok::WorkTask task_;
  // Over the answers that were there at the start, and the resolver ids whose vias change meanwhile.
  Zok::WalkQueue formerAnswers_;
  Kiv::Collection<Kiv::SetMember<ResolverId>> changedEarly_;
};

}  // namespace Routing
