/*
 * Follows a packet through the published tables by recursion. receive() looks up the top label,
 * follow() carries out one via, the send functions resolve it to a link, and cross() takes the
 * packet to the next router, where receive() starts again. Packets are passed by value where they
 * change, so each equal-cost branch goes on with its own labels and legs until end() records it.
 */
#include "testbed/network/PacketWalk.h"

#include <algorithm>

namespace Testbed {
namespace {

using Memtab::Fib::FecId;
using Zonet::IntfId;
using Zonet::MplsLabel;
using Zonet::MplsLabelAction;
using End = Branch::End;

// Stops packets that circle with a stack that keeps changing, which the search for repeated labels
// can't notice.
constexpr size_t kMaxLegs = 64;

// The label that comes last ends on top. Since implicit null is left out, a swap to it amounts to
// a pop.
void push(Branch& packet, const Zonet::DynamicMplsLabelStack& stack) {
  for (const MplsLabel label : stack)
    if (label != MplsLabel::implicitNull) packet.labels.push_back(label.value());
}

// Each function takes a packet on its way, and follows it to all its ends.
struct Walk {
  void end(Branch packet, End how) {
    packet.end = how;
    branches.push_back(std::move(packet));
  }

  void receive(Branch packet) {
    Labels& labels = packet.labels;
    while (!labels.empty() &&
           (labels.back() == MplsLabel::ipv4ExplicitNull || labels.back() == MplsLabel::ipv6ExplicitNull))
      labels.pop_back();
    if (labels.empty() || labels.back() == kServiceLabel) return end(packet, End::arrived);
    const Router& router = network[packet.at].router;
    // The first LFIB with a route decides: decap is not asked when transit has one, even if its
    // vias lead nowhere.
    for (const auto& lfib : {router.transit, router.decap}) {
      const auto route = lfib->lfibRouteFind({labels.back()});
      if (!route) continue;
      const Mpls::LfibViaSet viaSet = lfib->viaSet(route->viaSetKey);
      if (!viaSet.viaKeys()) end(packet, End::broken);
      for (const Mpls::LfibViaKey& via : viaSet.viaKey()) follow(packet, *lfib, via);
      return;
    }
    end(packet, End::noRoute);
  }

  void follow(Branch packet, const Mpls::LfibStatus& lfib, const Mpls::LfibViaKey& key) {
    if (const auto via = lfib.mplsViaFind(key)) {
      // A swap passes both conditions: the old label comes off here, and the new ones go on below.
      if (via->labelAction == MplsLabelAction::pop || via->labelAction == MplsLabelAction::swap)
        packet.labels.pop_back();
      if (via->labelAction == MplsLabelAction::push || via->labelAction == MplsLabelAction::swap)
        push(packet, via->labelStack);
      send(packet, via->nextHop, via->intf);
    } else if (const auto external = lfib.extFecViaFind(key)) {
      if (external->labelAction == MplsLabelAction::pop)
        packet.labels.pop_back();
      else if (external->labelAction != MplsLabelAction::forward)
        return end(packet, End::broken);
      sendOverFec(packet, external->fecId);
    } else if (lfib.ipLookupViaHas(key)) {
      // Adds no leg, but each round takes a label off, so reading on at the same router comes to
      // an end.
      packet.labels.pop_back();
      receive(packet);
    } else {
      end(packet, End::broken);
    }
  }

  void enter(Branch packet, const Tunnel::TunnelTable::MplsVia& via, bool backup = false) {
    push(packet, via.labelOperation.labelStack);
    send(packet, via.nextHop, via.intf, backup);
  }

  void send(const Branch& packet, const Zonet::IpGenAddr& nextHop, IntfId intf, bool backup = false) {
    if (intf.kind() == IntfId::Kind::dynamicTunnel)
      return sendOverTiLfaTunnel(packet, Zonet::DynamicTunnelIntfId::tunnelId(intf));
    if (intf.kind() == IntfId::Kind::fecId) return sendOverFec(packet, {intf.numberOf(IntfId::Kind::fecId)});
    const auto hop = network.topology.hopOver(packet.at, intf);
    // The next hop must be the address at the far end of the very link that the interface belongs
    // to.
    if (!hop || hop->via(nextHop.af()).nextHop != nextHop) return end(packet, End::broken);
    cross(packet, {*hop, packet.labels, backup});
  }

  void sendOverFec(const Branch& packet, FecId id) {
    const Network::Member& member = network[packet.at];
    // Tunnels come first: an id that belongs to one is not looked up in the FIB.
    for (const auto& entry : member.tiLfaTunnels->entry())
      if (FecId::tunnelIdToFecId(entry.tunnelId.value) == id) return sendOverTiLfaTunnel(packet, entry.tunnelId.value);
    for (const Memtab::Fib::Fec& fec : member.fib.tableOf(id).fec()) {
      // The id may be the FIB's own or the form that tunnels use for it.
      if (id != fec.fecId && id != FecId::convertFecIdForUseByTunnel(fec.fecId)) continue;
      for (const Memtab::Fib::Via& via : fec.via) send(packet, via.hop, via.intf);
      // An entry without next hops doesn't count, and the search goes on.
      if (!fec.via.empty()) return;
    }
    end(packet, End::broken);
  }

  void sendOverTiLfaTunnel(const Branch& packet, uint64_t id) {
    const auto entry = network[packet.at].tiLfaTunnels->entryFind({id});
    // The main via must lead to a link even when the backup will be used, since that link decides
    // between the two.
    const auto hop = entry ? network.topology.hopOver(packet.at, entry->via.intf) : std::nullopt;
    if (!hop) return end(packet, End::broken);
    // Without a backup the packet takes the blocked link, and cross() ends it as lost.
    const bool backup = entry->hasBackupVia && blocked(*hop);
    enter(packet, backup ? entry->backupVia : entry->via, backup);
  }

  bool blocked(const Hop& hop) const { return failure.blocks(hop) || !network.topology.links[hop.link].up; }

  // The router where a packet starts is not among the legs. If it goes from R0 to R1 and back with
  // unchanged labels, the loop is found on the third leg, at R1.
  void cross(Branch packet, const Branch::Leg& leg) {
    // Must look before the new leg is added, or that leg would match itself.
    const bool seen = std::any_of(packet.legs.begin(), packet.legs.end(), [&](const Branch::Leg& earlier) {
      return earlier.hop.to == leg.hop.to && earlier.labels == leg.labels;
    });
    packet.legs.push_back(leg);
    // Tested before the packet moves, so a lost one ends at the router that sent it.
    if (blocked(leg.hop)) return end(packet, End::lost);
    packet.at = leg.hop.to;
    if (seen || packet.legs.size() > kMaxLegs) return end(packet, End::loop);
    receive(std::move(packet));
  }

  const Network& network;
  const Failure& failure;
  std::vector<Branch> branches;
};

// Goes from the back, so that the top is printed first: 999999 below 16002 gives "16002/999999".
void print(std::ostream& out, const Labels& labels) {
  if (labels.empty()) out << "no label";
  for (auto label = labels.rbegin(); label != labels.rend(); ++label)
    out << (label == labels.rbegin() ? "" : "/") << *label;
}

}  // namespace

size_t Branch::backups() const {
  return static_cast<size_t>(std::count_if(legs.begin(), legs.end(), [](const Leg& leg) { return leg.backup; }));
}

std::ostream& operator<<(std::ostream& out, const Branch& branch) {
  // Indexed by End, so the order must be that of the enum.
  static constexpr const char* kEnds[] = {"arrived", "no route", "lost", "loop", "broken tables"};
  for (const Branch::Leg& leg : branch.legs) {
    out << "R" << leg.hop.from << " -" << (leg.backup ? "backup " : "") << leg.hop.intf() << " ";
    print(out, leg.labels);
    out << "-> ";
  }
  out << kEnds[static_cast<size_t>(branch.end)] << " at R" << branch.at << " with ";
  print(out, branch.labels);
  return out;
}

std::vector<Branch> walk(const Network& network, Node at, const Labels& labels, const Failure& failure) {
  Walk packets{network, failure};
  packets.receive({.at = at, .labels = labels});
  return std::move(packets.branches);
}

std::vector<Branch> walk(const Network& network, Node at, const Tunnel::TunnelTable::SrTunnelTableEntry& tunnel,
                         const Labels& labels, const Failure& failure) {
  Walk packets{network, failure};
  const Branch packet{.at = at, .labels = labels};
  // A tunnel without vias still gives one branch, so that a caller who checks all branches doesn't
  // pass on an empty list.
  if (tunnel.via.empty()) packets.end(packet, End::broken);
  for (const auto& via : tunnel.via) packets.enter(packet, via);
  return std::move(packets.branches);
}

}  // namespace Testbed
