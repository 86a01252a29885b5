/*
 * Answers in two steps: an address leads to an id, and the id to the vias. Several addresses can
 * share an id, so one change of a way redirects them all. The steps lie in separate tables, so a
 * test can write them in either order and show the agent an id that has no way yet.
 */
#pragma once
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays a next-hop resolver for LDP's labels in the default VRF. It answers whether it was asked or not.
struct Resolver {
  static constexpr char kPlain[] = "l3/nexthop-resolver", kOverRsvp[] = "l3/ldp-over-rsvp-resolver";

  // The path picks the resolver to play; the parts appended to it are the same for both constants.
  explicit Resolver(const Router& router, const std::string& path = kPlain)
      : questions(router.central<Routing::NexthopConfig>(path + "/config/mplsLfibLdp")),
        answers(router.central<Routing::NexthopStatus>(path + "/status/mplsLfibLdp")),
        ways(router.central<Routing::NexthopResolverForwardingStatus>(path + "/forwardingStatus")) {}

  // Where the addresses lead whose answers name this id.
  void wayIs(uint64_t id, Routing::NexthopResolverIdVia vias) const {
    ways->vrfIs(L3::DEFAULT_NS)->nexthopResolverIdViaIs({id}, std::move(vias));
  }
  void wayIs(uint64_t id, const Zonet::IpGenAddr& nextHop, Zonet::IntfId intf) const {
    wayIs(id, {{.nextHop = nextHop, .intf = intf}});
  }
  void answerIs(const Zonet::IpGenAddr& address, uint64_t id, Routing::MetricPref metricPref = {10, 110}) const {
    answers->vrfIs(L3::DEFAULT_NS)->nexthopIs(address, {.resolverId = {id}, .metricPref = metricPref});
  }
  // Leaves the way of the id in place, as other addresses may still use it.
  void answerDel(const Zonet::IpGenAddr& address) const { answers->vrfIs(L3::DEFAULT_NS)->nexthopDel(address); }
  // The VRF can be absent from the questions, which counts as not asked.
  bool asked(const Zonet::IpGenAddr& address) const {
    const auto vrf = questions->vrf(L3::DEFAULT_NS);
    return vrf && vrf->nexthopHas(address);
  }

  const Ptr<Routing::NexthopConfig> questions;
  const Ptr<Routing::NexthopStatus> answers;
  const Ptr<Routing::NexthopResolverForwardingStatus> ways;
};

}  // namespace Testbed
