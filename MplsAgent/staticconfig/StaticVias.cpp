/*
 * Turns the configured vias of one route into those that can carry packets now. Each via is first
 * checked for lasting faults and, if it tracks a BGP peer, for an established session. It then
 * goes one of three ways: to its next-hop group, straight into the result with its own interface,
 * or through a FIB lookup of its next hop. Peers, groups and hops are recorded before their
 * lookup, so a via that fails there still leaves behind what the result depends on. Nothing is
 * kept between calls.
 */
#include "MplsAgent/staticconfig/StaticVias.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

using Mpls::Via;
using Zonet::IpGenAddr;
using Zonet::MplsLabelAction;

TRACE_MODULE("MplsConfigSm");

enum class FibResolutionResult : uint8_t { fibResolutionSuccess = 1, fibResolutionFail, fibResolutionFecMissing };
using enum FibResolutionResult;

// A via that tracks a peer but names none is taken to track its next hop.
IpGenAddr bgpPeerOf(const Via& via) { return via.bgpPeer ? static_cast<const IpGenAddr&>(via.bgpPeer) : via.nextHop; }

// Why a via could never forward; null for a sound one.
const char* faultOf(const Via& via) {
  // Only swap and push write a label, so a via with another action passes without one.
  const bool needsLabel = via.labelAction == MplsLabelAction::swap || via.labelAction == MplsLabelAction::push;
  if (needsLabel && !via.labelStack.top().isOnWire()) return "no label that a packet can carry";
  if (via.trackBgpPeer && !bgpPeerOf(via)) return "via.bgpPeer() || via.nextHop()";
  if (!via.nexthopGroupName && !via.intf && !via.nextHop) return "no next hop, interface or group";
  return nullptr;
}

bool established(const IpGenAddr& peer, const ViaTables& tables) {
  // A missing table or a peer without an entry counts as a session that is not established.
  const auto entry = tables.bgpPeers ? tables.bgpPeers->bgpPeerInfoStatusEntry(peer) : nullptr;
  return entry && entry->bgpPeerSessionStatus() == Routing::Bgp::BgpPeerSessionStatus::established;
}

// Skips a FIB via that pushes a label of its own, since a static route sends only one label. Where the FIB has no next
// hop, the network is directly connected: the configured next hop is on the link, and is kept.
FibResolutionResult copyFecToViaSet(Mpls::ViaSet& viaSet, const Via& via, const Memtab::Fib::Fec& fec) {
  TRACE_HANDLER();
  if (fec.nhgId != Memtab::Fib::Fec::kNoNexthopGroup) {
    TRACE_DECISION("skip FEC {} with nexthop-group ID {}", fec.fecId, fec.nhgId);
    return fibResolutionFail;
  }
  // One copied via is enough for success: of three primary vias with one labeled, two are copied.
  // With no primary vias, or only labeled ones, the result stays a failure.
  FibResolutionResult result = fibResolutionFail;
  for (uint32_t i = 0; i < fec.primaryVias(); ++i) {
    const Memtab::Fib::Via& fibVia = fec.via[i];
    if (fibVia.mplsLabel.isOnWire()) {
      TRACE_DECISION("skip labeled via {}", fibVia);
      continue;
    }
    // The copy keeps the configured label action and stack; only the interface and perhaps the
    // next hop come from the FIB.
    Via resolved = via;
    resolved.intf = fibVia.intf;
    if (fibVia.hop.bytes() != IpGenAddr::Bytes{}) resolved.nextHop = fibVia.hop;
    TRACE_DECISION("Adding to ViaSet via {}", resolved);
    viaSet.viaIs(std::move(resolved));
    result = fibResolutionSuccess;
  }
  return result;
}

FibResolutionResult copyFibViaSet(Mpls::ViaSet& viaSet, const Via& via, const ViaTables& tables) {
  TRACE_HANDLER();
  const Routing::NexthopStatusEntry* answer = tables.answers.nexthopFind(via.nextHop);
  if (!answer) {
    TRACE_DECISION("No NexthopStatusEntry for hop {}", via.nextHop);
    return fibResolutionFail;
  }
  // A prefix of length 0 matches any address, so without this test a hop with no route of its own
  // would still resolve. An answer without a prefix is not taken for the default route.
  if (!tables.allowDefaultRoute && answer->prefix && answer->prefix.len() == 0) {
    TRACE_DECISION("Not resolving hop {} since resolution through default route is disallowed", via.nextHop);
    return fibResolutionFail;
  }
  if (!answer->fecId) return fibResolutionFail;  // no adjacency to wait for
  if (const auto* fec = tables.adjacencies.find(answer->fecId)) return copyFecToViaSet(viaSet, via, *fec);
  TRACE_DECISION("No FEC for entry {}", *answer);
  return fibResolutionFecMissing;
}

void addGroupVia(ResolvedVias& resolved, Via via, const ViaTables& tables) {
  // Refers into the local copy of the via, so it must not be used after the move at the end.
  const std::string& name = via.nexthopGroupName;
  resolved.groups.insert(name);
  const auto id = tables.nexthopGroups.nexthopGroupNameToId(name);
  if (id == Routing::NexthopGroup::kNone) {
    TRACE_DECISION("No nexthop group resolution for via {}", via);
    return;
  }
  // Replaces an interface that the via may have been configured with: the group wins.
  via.intf = Zonet::FecIdIntfId::nexthopGroupIdToIntfId(id);
  TRACE_DECISION("Adding via to resolved ViaSet{}", via);
  resolved.viaSet.viaIs(std::move(via));
}

void addNexthopVia(ResolvedVias& resolved, const Mpls::Route& route, const Via& via, const ViaTables& tables) {
  resolved.hops.insert(via.nextHop);
  const FibResolutionResult result = copyFibViaSet(resolved.viaSet, via, tables);
  if (result == fibResolutionFail) TRACE_DECISION("No resolved nexthops for via {}, waiting for FIB resolution.", via);
  // The flag is only ever set, so one via that waits for its FEC marks the whole result, even if
  // other vias resolved.
  if (result != fibResolutionFecMissing) return;
  resolved.fecMissing = true;
  TRACE_AT(4, "Fib FEC missing {}", route.rkm());
}

}  // namespace

ResolvedVias buildResolvedViaSetFromConfig(const Mpls::Route& route, const ViaTables& tables) {
  TRACE_HANDLER();
  ResolvedVias resolved;
  if (!route.rkm().routeKey.topLabel().isOnWire()) {
    TRACE_AT(1, "Leaving out route {}: no label that a packet can carry", route.rkm());
    return resolved;
  }
  for (const Via& via : route.via()) {
    if (const char* fault = faultOf(via)) {
      TRACE_AT(1, "Leaving out via {} of route {}: {}", via, route.rkm(), fault);
      // Comes before anything is recorded, so the result doesn't depend on the peer, group or hop
      // of a faulty via.
      continue;
    }
    if (via.trackBgpPeer) {
      const IpGenAddr peer = bgpPeerOf(via);
      resolved.peers.insert(peer);
      if (!established(peer, tables)) {
        TRACE_DECISION("Skipping Via({}) since bgp peer({}) session is not established", via, peer);
        // The group or next hop of this via is not recorded while the session is down; the peer
        // alone stands for it.
        continue;
      }
    }
    if (via.nexthopGroupName) {
      addGroupVia(resolved, via, tables);
    } else if (via.intf) {
      TRACE_DECISION("Adding via to resolved ViaSet{}", via);
      resolved.viaSet.viaIs(via);
    } else {
      addNexthopVia(resolved, route, via, tables);
    }
  }
  return resolved;
}

}  // namespace MplsAgent
