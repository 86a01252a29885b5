#pragma once
#include "MplsAgent/staticconfig/NexthopRequests.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/protocols/BgpPeerInfoStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/routing/NexthopGroupStatus.h"

// How the configured vias of a static route are resolved to interfaces and next hops.
namespace MplsAgent {

// The tables in which next-hop groups, BGP peers and next hops of the vias are looked up.
struct ViaTables {
  const NexthopGroup::EntryStatus& nexthopGroups;
  const Routing::Bgp::BgpPeerInfoStatusEntryTable* bgpPeers;  // null while BGP doesn't run
  const Routing::NexthopVrfStatus& answers;
  const Memtab::Fib::Adjacencies& adjacencies;
  bool allowDefaultRoute;
};

struct ResolvedVias {
  Mpls::ViaSet viaSet;      // the vias that are usable now, each with its interface
  bool fecMissing = false;  // an answer names an adjacency that the FIB has not published

  // The next hops, next-hop groups and BGP peers that the result depends on, usable or not.
  NexthopRequests::Nexthops hops;
  Kiv::SmallSet<std::string, 1> groups;
  Kiv::SmallSet<Zonet::IpGenAddr, 1> peers;
};

// A via that tracks a BGP peer is used only while the session is established. A via with a next-hop group leads to the
// group, any other with an interface over that interface, and the rest to where the FIB sends packets for their next
// hop. A via that could never forward is traced and left out.
ResolvedVias buildResolvedViaSetFromConfig(const Mpls::Route& route, const ViaTables& tables);

}  // namespace MplsAgent
