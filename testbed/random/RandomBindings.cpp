/*
 * Plays LDP, BGP and the next-hop resolver by random writes to the tables they publish. One call
 * of change() draws a kind of write, and its helpers take FECs, peers, next hops and labels from
 * short lists, so that entries often meet under the same key. These writes may name via sets and
 * ways that don't exist. mend() fills such gaps, and endConflicts() leaves one claim on each label
 * of a table.
 */
#include "testbed/random/RandomBindings.h"

#include <set>

namespace Testbed {

using Fec = Mpls::FwdEqvClass;
using Mpls::RouterId;
using Zonet::IntfId;
using Zonet::IpGenAddr;

constexpr uint32_t kViaSets = 3, kResolverIds = 2;

RandomBindings::RandomBindings(const Router& router, std::mt19937& numbers)
    : Dice{numbers},
      ldp(router),
      bgp(router),
      resolver(router),
      overRsvp(router, Resolver::kOverRsvp),
      fecs{Fec("10.0.0.1/32"), Fec("10.0.0.2/32"), Fec("10.0.0.0/24"), Fec("2001:db8::1/128")},
      nextHops{IpGenAddr("10.0.1.1"), IpGenAddr("10.0.1.2"), IpGenAddr("2001:db8:1::3")},
      intfs{IntfId("Ethernet1"), IntfId("Ethernet2"), IntfId("Ethernet3"), IntfId("Management1")},
      localStacks{{3}, {3}},
      peerStacks{{3}, {200}, {201}, {300, 202}} {
  // These 24 labels join two entries of label 3, so a draw gives 3 twice in 26, and two FECs can
  // draw the same label.
  for (uint32_t label = 100; label < 124; ++label) localStacks.push_back({label});
}

void RandomBindings::change() {
  const BgpLabels& family = below(3) ? bgp.lu : bgp.ls;
  // BGP peers come from the same next hops as anyVia(), so a peer's label can belong to the next
  // hop of a via.
  const RouterId bgpPeer = RouterId::fromAddress(any(nextHops)), ldpPeer = Ldp::peer(1 + below(2));
  // The thresholds are weights out of 38: LDP bindings, BGP bindings and via sets get 8 each, and
  // the last 6, from 32 to 37, go to the resolvers.
  const uint32_t what = below(38);
  if (what < 1) return changeLdpStatus();
  if (what < 2) return bgp.hasPeersIs(below(4));
  if (what < 4) return ldp.neighbourIs(any(nextHops), below(5) ? ldpPeer : RouterId());
  if (what < 12) return changeBinding(*ldp.bindings, ldpPeer);
  if (what < 20) return changeBinding(*family.bindings, bgpPeer);
  if (what < 24) return changeBinding(*bgp.luPeerBindings, bgpPeer);
  if (what < 32) return changeViaSet(family);
  changeWay(below(4) ? resolver : overRsvp);
}

void RandomBindings::changeLdpStatus() {
  if (oneIn(4)) return void(ldp.neighbours->intfIpToLdpIdDel(any(nextHops)));
  if (oneIn(6)) {
    // The member is exchanged before the loop, so the entries that survive, about three in four,
    // go into the new table while `before` keeps the old one for reading.
    const auto before = std::exchange(ldp.neighbours, Lumo::make<::Ldp::LdpIdIntfIpMappingTable>());
    for (const auto& [address, id] : before->intfIpToLdpId())
      if (below(4)) ldp.neighbours->intfIpToLdpIdIs(address, id);
  }
  ldp.runningIs(below(6));
}

void RandomBindings::changeBinding(CommonLibMemtab::LabelBindingTable& table, const RouterId& peer) {
  const Fec fec = any(fecs);
  const uint32_t what = below(26);
  if (what < 5) return table.localLbtLabelIs({fec, any(localStacks)});
  if (what < 7) {
    for (const auto& bound : table.localLbtLabel())
      if (bound.fec == fec) table.localLbtLabelDel(bound);
    return;
  }
  if (what < 10) return table.localLbtFecLabelSetFlagsIs({fec, {below(3) > 0, below(3) > 0, below(3) > 0}});
  if (what < 11) return below(4) ? void(table.localLbtFilteredFecDel(fec)) : table.localLbtFilteredFecIs({fec});
  if (what < 12)
    return below(3) ? void(table.peerLbtFilteredFecDel({peer, fec})) : table.peerLbtFilteredFecIs({peer, fec});
  if (what < 13) return oneIn(3) ? void(table.localLbtUseEntropyLabelDel(fec)) : table.localLbtUseEntropyLabelIs({fec});
  if (what < 14)
    return oneIn(3) ? void(table.peerLbtUseEntropyLabelDel({peer, fec})) : table.peerLbtUseEntropyLabelIs({peer, fec});
  if (what < 22) return table.peerLbtLabelIs({peer, fec, any(peerStacks)});
  // Draws from 22 on get here: 22 withdraws all labels of this peer, 23 to 25 only those for the
  // chosen FEC.
  for (const auto& bound : table.peerLbtLabel())
    if (bound.routerId == peer && (bound.fec == fec || what == 22)) table.peerLbtLabelDel(bound);
}

// Also under index 0, and as its own backup.
void RandomBindings::changeViaSet(const BgpLabels& family) {
  // Index 0 comes once in ten draws, otherwise 1 to 3. Nothing checks that the set exists, so a
  // prefix can name one that is yet to come.
  const Mpls::ViaSetIndex index = below(10) ? 1 + below(kViaSets) : 0;
  const uint32_t what = below(12);
  if (what < 5) return family.viaSetOfIs(any(fecs), index);
  if (what < 6) return void(family.prefixes->prefixViaSetIndexDel(any(fecs).prefix()));
  if (what < 7) return void(family.viaSets->viaSetDel(index));
  // Half the sets draw a backup from 0 to 3 and the others take 0, so 0 comes in 5 of 8. The set
  // gets up to three vias and may stay empty.
  Mpls::L3ViaSetInfoEntry viaSet{index, below(2) ? below(kViaSets + 1) : 0, oneIn(4)};
  for (uint32_t count = below(4); count; --count) viaSet.via.push_back(anyVia());
  family.viaSets->viaSetIs(viaSet);
}

// An answer gives an address a resolver id, and a way gives that id its vias. They are written
// separately, so either can be there without the other.
void RandomBindings::changeWay(const Resolver& one) {
  if (oneIn(60)) return oneIn(2) ? one.answers->vrfDelAll() : one.ways->vrfDelAll();
  if (oneIn(20)) return void(one.ways->vrfIs(L3::DEFAULT_NS)->nexthopResolverIdViaDel({1 + below(kResolverIds)}));
  const IpGenAddr address = any(fecs).prefix().ipGenAddr();
  if (oneIn(10)) return one.answerDel(address);
  if (oneIn(2)) {
    const uint32_t id = 1 + below(kResolverIds);
    return one.answerIs(address, id, {below(2), 110});
  }
  Routing::NexthopResolverIdVia vias;
  for (uint32_t count = below(4); count; --count) {
    const Mpls::FibVia via = anyVia();
    vias.insert({.nextHop = via.nextHop, .intf = via.intf, .weight = via.weight});
  }
  one.wayIs(1 + below(kResolverIds), vias);
}

// Backups are drawn from 0 to 3, so once sets 1 to 3 exist, no backup leads nowhere. Only a set
// that is its own backup is rewritten; 1 and 2 that back each other up stay.
void RandomBindings::mend() {
  for (const BgpLabels& family : {bgp.lu, bgp.ls}) {
    for (const auto& entry : family.prefixes->prefixViaSetIndex())
      if (entry.viaSetIndex == 0) family.prefixes->prefixViaSetIndexDel(entry.prefix);
    for (Mpls::ViaSetIndex index = 1; index <= kViaSets; ++index)
      if (!family.viaSets->viaSetHas(index) || family.viaSets->viaSet(index).backupViaSetIndex == index)
        family.viaSets->viaSetIs({index, 0, oneIn(3), {anyVia()}});
  }
  for (const Resolver& one : {resolver, overRsvp}) {
    // changeWay() may have dropped all VRFs, so the default one is asked for again. A missing way
    // comes back without vias, which is enough for its id to name something.
    one.answers->vrfIs(L3::DEFAULT_NS);
    for (uint32_t id = 1; id <= kResolverIds; ++id)
      if (!one.ways->vrfIs(L3::DEFAULT_NS)->nexthopResolverIdViaHas({id})) one.wayIs(id, {});
  }
}

// The shuffle decides who keeps a label: if two FECs hold 107, the first in the shuffled copy
// does. Each table is treated alone, so LDP and BGP may still share a label.
void RandomBindings::endConflicts() {
  for (const auto& table : {ldp.bindings, bgp.lu.bindings, bgp.ls.bindings}) {
    std::vector<CommonLibMemtab::LocalLbtLabelKey> claims;
    for (const auto& claim : table->localLbtLabel()) claims.push_back(claim);
    std::ranges::shuffle(claims, random);
    std::set<Zonet::MplsLabel> taken;
    for (const auto& claim : claims)
      if (!taken.insert(claim.stack.top()).second) table->localLbtLabelDel(claim);
  }
}

}  // namespace Testbed
