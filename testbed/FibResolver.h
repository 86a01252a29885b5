#pragma once
#include "platform/kiv/Cell.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopStatus.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays the next-hop resolver of static routes or of static multicast routes in the default VRF: its answers name
// adjacencies of the FIB. It answers whether it was asked or not.
struct FibResolver {
  static constexpr char kUnicast[] = "mpls", kMulticast[] = "mplsMulticast";

  explicit FibResolver(const Router& router, const std::string& client = kUnicast)
      : questions(router.central<Routing::NexthopConfig>("l3/nexthop-resolver/config/" + client)),
        answers(router.central<Routing::NexthopStatus>(Cell::path("l3/nexthop-resolver/status/" + client, 0))) {}

  // When it stops, its answers go.
  void servesIs(bool serves) const { serves ? void(answers->vrfIs(vrf)) : void(answers->vrfDel(vrf)); }
  bool serves() const { return answers->vrfHas(vrf); }
  void answerIs(const Zonet::IpGenAddr& address, const Zonet::IpGenPrefix& route, uint64_t fecId) const {
    answers->vrfIs(vrf)->nexthopIs(address, {.prefix = route, .fecId = {fecId}});
  }
  void answerDel(const Zonet::IpGenAddr& address) const { answers->vrfIs(vrf)->nexthopDel(address); }
  // Null while it is not asked to serve.
  Ptr<Routing::NexthopVrfConfig> asked() const { return questions->vrf(vrf); }

  const L3::VrfName vrf{L3::DEFAULT_NS};
  const Ptr<Routing::NexthopConfig> questions;
  const Ptr<Routing::NexthopStatus> answers;
};

}  // namespace Testbed
