#pragma once
#include "MplsAgent/staticconfig/NexthopRequests.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/protocols/BgpPeerInfoStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/routing/NexthopGroupStatus.h"

// How the configured vias of a static route become ways out of the box.
namespace MplsAgent {

// What the vias are looked up in.
struct ViaTables {
  const NexthopGroup::EntryStatus& nexthopGroups;
  const Routing::Bgp::BgpPeerInfoStatusEntryTable* bgpPeers;  // null while BGP doesn't run
  const Routing::NexthopVrfStatus& answers;
  const Memtab::Fib::Adjacencies& adjacencies;
  bool allowDefaultRoute;
};

struct ResolvedVias {
  Mpls::ViaSet viaSet;      // those that are usable now, each with its interface
  bool fecMissing = false;  // an answer names an adjacency that the FIB has not published

  // What the result depends on, whether it is there or not.
  NexthopRequests::Nexthops hops;
  Kiv::SmallSet<std::string, 1> groups;
  Kiv::SmallSet<Zonet::IpGenAddr, 1> peers;
};

// A via that tracks a BGP peer counts only while the session is established. Then it goes to its next-hop group, else
// over its interface, else wherever the FIB sends packets for its next hop. What could never forward is traced and left
// out.
ResolvedVias buildResolvedViaSetFromConfig(const Mpls::Route& route, const ViaTables& tables);

}  // namespace MplsAgent
