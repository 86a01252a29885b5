/*
 * Changes static MPLS routes, multicast routes and tunnels at random, together with what they
 * depend on: resolver answers, adjacencies, BGP sessions, nexthop groups and interfaces. change()
 * draws once and passes control to one helper or flips one config switch. The helpers pick names,
 * labels and addresses from the same short public lists, which is why separate steps keep hitting
 * the same objects and refer to each other. mend() brings back the resolvers and adjacencies only;
 * routes, groups, tunnels and sessions stay as the last change left them.
 */
#include "testbed/random/RandomStatic.h"

#include "platform/kiv/value/Text.h"

namespace Testbed {

using Mpls::Via;
using Zonet::AddressFamily;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;
using Zonet::MplsLabel;

RandomStatic::RandomStatic(const Router& router, std::mt19937& numbers)
    : Dice{numbers},
      hops{IpGenAddr("192.0.2.1"), IpGenAddr("192.0.2.2"), IpGenAddr("2001:db8::3")},
      intfs{IntfId("Ethernet1"), IntfId("Ethernet2"), IntfId("Ethernet3")},
      config_(router.config),
      fib_(router),
      statics_(router),
      unicast_(router),
      multicast_(router, FibResolver::kMulticast),
      links_(router),
      vrfs_(router) {}

void RandomStatic::change() {
  // The bounds are running totals out of 100: 47 still changes an answer, 48 an adjacency. To give
  // one kind more weight, all bounds after it have to move.
  const uint32_t dice = below(100);
  if (dice < 28) return changeRoute(oneIn(2) ? statics_.cli : anyInput());
  if (dice < 32) return changeController();
  if (dice < 48) return changeAnswer(oneIn(3) ? multicast_ : unicast_);
  if (dice < 62) return changeAdjacency();
  if (dice < 70) return changeBgp();
  if (dice < 75) return changeGroup();
  if (dice < 82) return changeMulticastRoute();
  if (dice < 88) return changeTunnel();
  if (dice < 94) return changeInterface();
  if (dice < 96) return config_->nexthopResolutionAllowDefaultRouteIs(oneIn(2));
  if (dice < 98) return config_->optimizeStaticRoutesIs(!oneIn(3));
  // If routing is off this always turns it on; if it is on, it stays on half the time. So it is
  // never off for two draws of this branch in a row.
  config_->mplsRoutingIs(!config_->mplsRouting() || !oneIn(2));
}
Ptr<Mpls::RouteConfigInput> RandomStatic::anyInput() {
  const auto input = statics_.controller(any(controllers));
  // A controller name may hold no usable input, since changeController() deletes entities and puts
  // others in their place. The CLI input stands in then.
  return input ? input : statics_.cli;
}
Via RandomStatic::anyVia(MplsLabel label) {
  Via via{.nextHop = any(hops)};
  if (oneIn(6))
    via = {.nexthopGroupName = any(groups)};
  else if (oneIn(6))
    via.intf = any(intfs);
  // A peer is named for only half of the tracking vias; the others track without one.
  via.trackBgpPeer = oneIn(4);
  if (via.trackBgpPeer && oneIn(2)) via.bgpPeer = any(hops);
  // Half of the swaps keep the incoming label, the others draw one, which may be the same again.
  return oneIn(3) ? statics_.pop(via) : statics_.swap(oneIn(2) ? label : any(labels), via);
}
void RandomStatic::changeRoute(const Ptr<Mpls::RouteConfigInput>& input) {
  const auto rkm = statics_.rkm(any(labels), oneIn(2) ? 30 : 90);
  if (oneIn(3)) return void(input->routeDel(rkm));
  if (oneIn(25)) return input->routeDelAll();
  if (oneIn(5)) return input->routeIs(rkm)->versionIdIs(below(3));
  const Via first = anyVia(rkm.routeKey.label);
  // Two times in three the same via is given twice, otherwise the second is drawn separately.
  statics_.routeIs(input, rkm, {first, oneIn(3) ? anyVia(rkm.routeKey.label) : first});
}
void RandomStatic::changeController() {
  const std::string& name = any(controllers);
  const auto old = Lumo::cast<Mpls::RouteConfigInput>(statics_.controllers->entityPtr(name));
  const auto input = Lumo::make<Mpls::RouteConfigInput>();
  // The new input is filled before it is put under the name, so it appears with its routes already
  // in it. If the name is deleted instead, this input is dropped.
  for (int i = 0; i < 4; ++i) changeRoute(input);
  if (oneIn(3))
    statics_.controllers->deleteEntity(name);
  else
    statics_.controllers->entityPtrIs(
        name, oneIn(5) ? Ptr<Kiv::Entity>(Lumo::make<Kiv::Dir>(name)) : Ptr<Kiv::Entity>(input));
  // By now the old input is no longer under its name, so this changes routes in an object that has
  // already been replaced or removed.
  if (old && oneIn(2)) old->routeDelAll();
}
void RandomStatic::changeAnswer(const FibResolver& resolver) {
  // Within this class only mend() turns serving on again.
  if (oneIn(15)) return resolver.servesIs(false);
  const IpGenAddr& hop = any(hops);
  if (oneIn(8)) return resolver.answerDel(hop);
  const IpGenPrefix route = oneIn(6) ? IpGenPrefix(oneIn(2) ? "0.0.0.0/0" : "::/0") : IpGenPrefix(hop);
  resolver.answerIs(hop, route, oneIn(12) ? 0 : any(adjacencies));
}
void RandomStatic::changeAdjacency() {
  Memtab::Fib::Fec fec{{any(adjacencies)}};
  if (oneIn(4)) return fib_.adjacencyDel(fec.fecId);
  for (uint32_t vias = oneIn(10) ? 0 : 1 + below(3); vias > 0; --vias)
    fec.via.push_back({IpGenAddr(oneIn(5) ? "0.0.0.0" : text("10.0.0.", below(3))), any(intfs),
                       oneIn(6) ? MplsLabel(900) : MplsLabel()});
  // Independent of the number of vias: one via and a start of 3 can come together.
  if (oneIn(5)) fec.backupViaStart = 1 + below(3);
  if (oneIn(12)) fec.nhgId = 7;
  fib_.adjacencyIs(fec);
}
void RandomStatic::changeBgp() {
  if (oneIn(10)) return void(links_.bgpVrfs->deleteEntity(L3::DEFAULT_NS));
  // The table of peers can be gone after the delete above, hence the test.
  if (oneIn(6) && links_.bgpPeers()) return void(links_.bgpPeers()->bgpPeerInfoStatusEntryDel(any(hops)));
  if (!oneIn(5)) return links_.sessionIs(any(hops), !oneIn(4));
  // The new table holds one established peer and is filled before it is put in place. Under the
  // default name it takes the place of all earlier sessions.
  const auto table = Lumo::make<Links::BgpPeers>();
  table->bgpPeerInfoStatusEntryIs(any(hops))->bgpPeerSessionStatusIs(Routing::Bgp::BgpPeerSessionStatus::established);
  links_.bgpVrfs->entityPtrIs(oneIn(4) ? "red" : L3::DEFAULT_NS, table);
}
void RandomStatic::changeGroup() {
  oneIn(3) ? void(links_.groups->nexthopGroupEntryDel(any(groups)))
           : links_.groups->nexthopGroupEntryIs({any(groups), below(3)});
}
void RandomStatic::changeMulticastRoute() {
  if (oneIn(6)) return vrfs_.multicastCli->vrfLabelIs({any(multicastLabels), "red"});
  if (oneIn(5)) return void(vrfs_.multicastCli->vrfLabelDel(any(multicastLabels)));
  if (oneIn(4)) return void(statics_.multicast->mplsViaSetDel(any(multicastLabels)));
  std::map<IpGenAddr, MplsLabel> copies;
  // Hops can repeat, and the later label wins: three draws may leave one copy. With no draws the
  // route is written without copies.
  for (uint32_t count = below(4); count > 0; --count) copies[any(hops)] = any(labels);
  statics_.multicastRouteIs(any(multicastLabels), copies);
}
void RandomStatic::changeTunnel() {
  Tunnel::Static::StaticTunnelConfigEntry tunnel{any(tunnels), oneIn(8) ? IpGenPrefix() : IpGenPrefix(any(hops))};
  if (oneIn(4)) {
    // Runs while the tunnel entry, if there is one, still exists, so the callback can act before
    // the delete.
    beforeTunnelGoes(tunnel.name);
    return void(statics_.tunnels->entryDel(tunnel.name));
  }
  // Equal vias fall together in the set, so there may be fewer than were drawn.
  for (uint32_t vias = below(3); vias > 0; --vias) tunnel.via.insert(statics_.push(800, any(hops), any(intfs)));
  if (oneIn(2)) tunnel.backupVia = statics_.push(801, any(hops), any(intfs));
  statics_.tunnels->entryIs(tunnel);
}
void RandomStatic::changeInterface() {
  if (oneIn(5)) return void(oneIn(2) ? links_.ip->ipIntfStatusDel(any(intfs)) : links_.ip6->intfDel(any(intfs)));
  links_.routingIs(any(intfs), oneIn(2) ? AddressFamily::ipv4 : AddressFamily::ipv6, !oneIn(3));
}

void RandomStatic::mend() {
  unicast_.servesIs(true);
  multicast_.servesIs(true);
  for (const uint64_t id : adjacencies) {
    Memtab::Fib::Fec fec = fib_.adjacency({id});
    // Set in any case, so that the write below goes to this id whatever the read returned.
    fec.fecId = {id};
    // Must come first, as the next lines use via[0]. It needs intfs not to be empty.
    if (fec.via.empty()) fec.via.push_back({IpGenAddr("10.0.0.1"), intfs[0]});
    fec.via[0].mplsLabel = {};
    // Only the first via is put right; further ones keep their labels and interfaces.
    if (Interface::isManagementOrInternalInterface(fec.via[0].intf)) fec.via[0].intf = intfs[0];
    fib_.adjacencyIs(fec);
  }
}

}  // namespace Testbed
