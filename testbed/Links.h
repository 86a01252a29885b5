#pragma once
#include "platform/kiv/Cell.h"
#include "platform/kiv/Dir.h"
#include "platform/protocols/BgpPeerInfoStatus.h"
#include "platform/protocols/IpStatus.h"
#include "platform/routing/NexthopGroupStatus.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays the agents that say which ways out of the box work: interfaces, next-hop groups, and the BGP sessions of the
// default VRF.
struct Links {
  using BgpPeers = Routing::Bgp::BgpPeerInfoStatusEntryTable;

  explicit Links(const Router& router)
      : ip(router.central<Ip::Status>("ip/status")),
        ip6(router.central<Ip6::Status>("ip6/status")),
        groups(router.shared<NexthopGroup::EntryStatus>("routing/nexthopgroup/entrystatus")),
        bgpVrfs(router.central<Kiv::Dir>(Cell::path("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable", 0))) {}

  void routingIs(Zonet::IntfId intf, Zonet::AddressFamily af, bool on) const {
    (af == Zonet::AddressFamily::ipv6 ? ip6->intfIs(intf) : ip->ipIntfStatusIs(intf))->dpRoutingEnabledIs(on);
  }
  // Null while BGP doesn't run.
  Ptr<BgpPeers> bgpPeers() const { return Lumo::cast<BgpPeers>(bgpVrfs->entityPtr(L3::DEFAULT_NS)); }
  // Starts BGP if need be.
  void sessionIs(const Zonet::IpGenAddr& peer, bool established) const {
    using Status = Routing::Bgp::BgpPeerSessionStatus;
    const auto table = bgpPeers() ? bgpPeers() : Lumo::make<BgpPeers>();
    bgpVrfs->entityPtrIs(L3::DEFAULT_NS, table);
    table->bgpPeerInfoStatusEntryIs(peer)->bgpPeerSessionStatusIs(established ? Status::established : Status::active);
  }

  const Ptr<Ip::Status> ip;
  const Ptr<Ip6::Status> ip6;
  const Ptr<NexthopGroup::EntryStatus> groups;
  const Ptr<Kiv::Dir> bgpVrfs;
};

}  // namespace Testbed
