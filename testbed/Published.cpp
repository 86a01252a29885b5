/*
 * Turns the tables that the agent publishes into lines of text. For labels the path runs from a
 * route to its via set, then to each via, and there the via's type picks the overload of words
 * that phrases it. A reference that leads nowhere becomes text such as "missing via", so a
 * half-filled LFIB can be described too. Vias are sorted by their texts, which keeps table order
 * and key numbers out of the result. Nothing is kept between calls: each reads the tables as they
 * stand at that moment.
 */
#include "testbed/Published.h"

#include <algorithm>
#include <map>

#include "platform/host/StagesHelper.h"
#include "platform/kiv/Cell.h"
#include "platform/kiv/value/Text.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/srstatus/Status.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"

namespace Testbed {
namespace {

using namespace Mpls;
using Tunnel::TunnelTable::MplsVia;
using Zonet::MplsLabelAction;

// Sorting by text makes the result independent of the container's order. A multiset keeps two
// things that read alike, so duplicates still show.
template <class Things, class Word>
std::string listed(const Things& things, Word word) {
  std::multiset<std::string> words;
  for (const auto& thing : things) words.insert(word(thing));
  // Needs the qualified name: the two-argument template here hides the outer overload from an
  // unqualified call.
  return Testbed::listed(words);
}

std::string way(const Zonet::IpGenAddr& nextHop, Zonet::IntfId intf) {
  const std::string to = nextHop ? text(" to ", nextHop) : "";
  if (const uint64_t tunnel = Zonet::DynamicTunnelIntfId::tunnelId(intf))
    return text(to, " into tunnel ", Tunnel::TunnelTable::TunnelId{tunnel});
  return intf ? text(to, " on ", intf) : to;
}

std::string lookup(PayloadType payload) {
  if (payload == PayloadType::ipv4_) return "IPv4 lookup";
  return payload == PayloadType::ipv6_ ? "IPv6 lookup" : "lookup";
}

// The copy into an ordered map sorts by tag, whatever order the collection has: 20 to 5 and 10 to
// 3 read "tag 10 to VLAN 3, tag 20 to VLAN 5". An absent collection and an empty one read
// differently, "missing tags" and "no tags".
std::string tags(const LfibStatus& lfib, LfibDot1qTagToVlanKey key) {
  const auto entry = lfib.dot1qTagToVlanColl(key);
  if (!entry) return "missing tags";
  std::map<uint16_t, uint16_t> vlans;
  for (const auto& [tag, vlan] : entry->dot1qTagToVlanId()) vlans[tag] = vlan;
  std::string list;
  for (const auto& [tag, vlan] : vlans) list += text(list.empty() ? "" : ", ", "tag ", tag, " to VLAN ", vlan);
  return list.empty() ? "no tags" : list;
}

std::string words(const LfibStatus&, const LfibMplsVia& via) {
  const bool showsLabels = via.labelAction != MplsLabelAction::pop && !via.labelStack.empty();
  return text(via.labelAction, showsLabels ? text(' ', via.labelStack) : "", way(via.nextHop, via.intf),
              via.weight == 1 ? "" : text(" weight ", via.weight));
}
std::string words(const LfibStatus&, const LfibExtFecVia& via) {
  return text(via.labelAction, " over adjacency ", via.fecId.value);
}
std::string words(const LfibStatus&, const LfibPwVia& via) { return text("pseudowire ", via.content); }
std::string words(const LfibStatus&, const LfibIpLookupVia& via) {
  return text(lookup(via.payloadType), " in VRF ", via.vrfName);
}
std::string words(const LfibStatus&, const LfibMulticastIpLookupVia& via) {
  return text("multicast ", lookup(via.payloadType), " as from ", via.intf);
}
std::string words(const LfibStatus&, const LfibVlanVia& via) { return text("into VLAN ", via.vlanId); }
std::string words(const LfibStatus&, const LfibEvpnVlanFloodVia& via) { return text("flood VLAN ", via.vlanId); }
// The via holds only a key; the tags themselves are in a collection of the same LFIB, hence the
// lookup there.
std::string words(const LfibStatus& lfib, const LfibEvpnVlanAwareVia& via) { return tags(lfib, via.dot1qTagToVlanKey); }
std::string words(const LfibStatus& lfib, const LfibEvpnVlanAwareFloodVia& via) {
  return "flood " + tags(lfib, via.dot1qTagToVlanKey);
}
std::string words(const LfibStatus&, const LfibEvpnEthernetSegmentFilterVia& via) {
  return text("not back to ", via.intf);
}

// Unlike the words for an LFIB's MPLS via, this prints the label stack whatever the action is.
std::string tunnelVia(const MplsVia& via) {
  const Zonet::MplsLabelOperation& operation = via.labelOperation;
  return text(operation.action, ' ', operation.labelStack, operation.entropyLabel ? " and an entropy label" : "",
              way(via.nextHop, via.intf));
}

}  // namespace

// The preset text stands in two cases: the via's type has no table, so the callback doesn't run,
// or the table has no such key. Otherwise the table type handed to the callback decides which
// overload of words is used.
std::string describe(const LfibStatus& lfib, const LfibViaKey& via) {
  std::string result = "missing via";
  LfibStatus::viaTable(via.viaType, [&]<class Table>() {
    if (const auto* found = Table::read(lfib, via)) result = words(lfib, *found);
  });
  return result;
}

// A key whose via is absent still takes its place in the list, as "missing via". Without backups
// the second part is dropped altogether, while a set without primary vias says "no via".
std::string describe(const LfibStatus& lfib, const LfibViaSetKey& viaSet) {
  const auto found = lfib.viaSetFind(viaSet);
  if (!found) return "missing via set";
  const auto via = [&](const LfibViaKey& key) { return describe(lfib, key); };
  return text(viaSet.isMulticast() ? "a copy each: " : "", found->viaKeys() ? listed(found->viaKey(), via) : "no via",
              found->backupViaKeys() ? "; backup " + listed(found->backupViaKey(), via) : "");
}

// The metric shows only above 1, so 0 and 1 read alike. Its unary plus promotes it to int, since a
// one-byte type would print as a character.
std::string describe(const LfibStatus& lfib, Zonet::MplsLabel label) {
  const auto route = lfib.lfibRouteFind({label});
  if (!route) return "no route";
  return text("label ", label, " (", route->source, route->fec ? text(", ", route->fec) : "",
              route->metric > 1 ? text(", metric ", +route->metric) : "", "): ", describe(lfib, route->viaSetKey));
}

// The LFIB's name leads each line, so the same label in two LFIBs gives two different lines.
Lines labelRoutes(const Router& router) {
  Lines lines;
  // The first element names std::pair and so fixes the type for the braced ones after it. Its
  // string decays to a pointer, which lets names of different lengths share that type.
  for (const auto& [name, lfib] : {std::pair{"decap ", router.decap},
                                   {"transit ", router.transit},
                                   {"pseudowire ", router.pseudowire},
                                   {"segment filter ", router.segmentFilter}})
    for (const LfibRoute& route : lfib->lfibRoute()) lines.insert(name + describe(*lfib, route.routeKey.topLabel()));
  return lines;
}

// A table that isn't there yields null and adds no lines. The three loops differ because the
// entries do: IGP tunnels may have a colour, static ones have a name and a list of backups, and a
// TI-LFA tunnel has one via and at most one backup.
Lines tunnels(const Router& router) {
  using namespace Tunnel::TunnelTable;
  const auto& store = *router.host.sharedMemory();
  const std::string folder = "tunnel/tunnelTable/";
  Lines lines;
  for (const char* name : {"ldp", "isisSr", "ospfSr", "isisFlexAlgo"})
    if (const auto table = store.entity<IgpTunnelTable>(folder + name))
      for (const auto& tunnel : table->entry())
        lines.insert(text(name, " tunnel ", tunnel.tunnelId, " to ", tunnel.tep,
                          tunnel.colorDefined ? text(" (colour ", tunnel.color, ")") : "", ": ",
                          listed(tunnel.via, tunnelVia)));
  if (const auto table = store.entity<StaticTunnelTable>(folder + "static"))
    for (const auto& tunnel : table->entry())
      lines.insert(text("static tunnel ", tunnel.tunnelId, " (", tunnel.name, ") to ", tunnel.tep, ": ",
                        listed(tunnel.via, tunnelVia),
                        tunnel.backupVia.empty() ? "" : "; backup " + listed(tunnel.backupVia, tunnelVia)));
  if (const auto table = store.entity<TiLfaTunnelTable>(folder + "tiLfa"))
    for (const auto& tunnel : table->entry())
      lines.insert(text("tiLfa tunnel ", tunnel.tunnelId, ": ", tunnelVia(tunnel.via),
                        tunnel.hasBackupVia ? "; backup " + tunnelVia(tunnel.backupVia) : ""));
  return lines;
}

// Works on the finished text, so it relies on tunnels() putting the tunnel's own id first, written
// as " 0x...". The result is a multiset because tunnels that differ only in their ids read alike
// afterwards, and each must still count.
std::multiset<std::string> tunnelsWithoutIds(const Router& router) {
  std::multiset<std::string> lines;
  for (std::string line : tunnels(router)) {
    // In "ldp tunnel 0x5 to ..." the match is at 10 and the next space at 14, so the four
    // characters " 0x5" go. The colon ends the id in TI-LFA lines, where nothing stands between. A
    // line without " 0x" would make erase throw.
    const size_t id = line.find(" 0x");
    lines.insert(line.erase(id, line.find_first_of(" :", id + 1) - id));
  }
  return lines;
}

// Peers' labels name the router as well, since several peers can bind a label to the same FEC.
Lines srBindings(const Router& router) {
  Lines lines;
  for (const char* name : {"isisV4", "isisV6", "ospf"}) {
    const auto table =
        router.host.sharedMemory()->entity<CommonLibMemtab::LabelBindingTable>(text("mpls/labelBindingTables/", name));
    if (!table) continue;
    for (const auto& own : table->localLbtLabel()) lines.insert(text(name, " label ", own.stack, " for ", own.fec));
    for (const auto& its : table->peerLbtLabel())
      lines.insert(text(name, " label ", its.stack, " for ", its.fec, " at ", its.routerId));
  }
  return lines;
}

// Goes through the VRFs of each resolver's config, but the lines don't say which VRF asked.
Lines requests(const Router& router) {
  Lines lines;
  for (const auto& [path, asked] : {std::pair{"l3/nexthop-resolver/config/mplsLfibLdp", "the way"},
                                    {"l3/ldp-over-rsvp-resolver/config/mplsLfibLdp", "an RSVP tunnel"},
                                    {"l3/nexthop-resolver/config/mpls", "a static route's way"},
                                    {"l3/nexthop-resolver/config/mplsMulticast", "a multicast route's way"}})
    for (const auto& vrf : router.central<Routing::NexthopConfig>(path)->vrf())
      for (const auto& address : vrf.nexthop()) lines.insert(text("request for ", asked, " to ", address));
  return lines;
}

// A node to avoid takes precedence over a bare interface, and is shown with the interface it lies
// behind. With excludeSrlg set, anything but a true srlgStrict adds "if possible": "without
// Ethernet1, nor its risks if possible".
static std::string words(const Cspf::PathConstraint& constraint) {
  const auto& [node, intf] = constraint.excludeNode;
  return text("in ", constraint.topoId, constraint.algo ? text(" by algorithm ", +constraint.algo) : "", " without ",
              node ? text(node, " behind ", intf) : text(constraint.excludeIntf),
              constraint.excludeSrlg ? ", nor its risks" : "",
              constraint.excludeSrlg && constraint.srlgStrict != true ? " if possible" : "");
}

// Client and requests are looked up separately, so requests show even when no client is registered
// under that name. Each name has one config per address family, and the sequence number is part of
// the line, so a request made anew with another number reads differently.
Lines cspfRequests(const Router& router) {
  Lines lines;
  for (const char* name : {"tilfa", "tilfaisis", "tilfaospf"}) {
    const auto client = Lumo::cast<Cspf::Client>(router.central<Kiv::Dir>("te/cspf/client")->entityPtr(name));
    for (const auto af : {Zonet::AddressFamily::ipv4, Zonet::AddressFamily::ipv6}) {
      if (client && client->addressFamily(af)) lines.insert(text("CSPF client ", name, " for ", af));
      const auto config = router.shared<Cspf::Config>(text("te/cspf/config/vrf/default/", af, "/", name));
      for (const auto& [key, constraint, sequence] : config->pathConfig())
        lines.insert(text("CSPF request ", key.id, " of ", name, ", ", af, ", sequence ", sequence, ": to ", key.dst,
                          ' ', words(constraint)));
    }
  }
  return lines;
}

// A segment identifier is either a label value or an index, and the text keeps them apart:
// "adjacency segment 5056" against "adjacency segment with index 7".
Lines protectedSegments(const Router& router) {
  Lines lines;
  for (const char* igp : {"isis", "ospf"}) {
    const auto table = router.shared<Memtab::SegmentRouting::ProtectedSegment>(
        text("segmentrouting/protectedSegments/", igp, "/default"));
    for (const auto& key : table->protectedPfxSegment())
      lines.insert(text(igp, " prefix segment ", buildFec(key), " is protected"));
    for (const auto& key : table->protectedAdjSegment())
      lines.insert(text(igp, key.isIpv6 ? " IPv6" : "", " adjacency segment ", key.sid.isValue ? "" : "with index ",
                        key.sid.number, " is protected"));
  }
  return lines;
}

Lines labelSources(const Router& router) {
  Lines lines;
  for (const auto& source : router.central<Api::Status>("mpls/status")->extraForwardingInfo())
    lines.insert(text("label source ", source.source()));
  return lines;
}

// An entry may exist with the value false; such a stage gives no line.
Lines stages(const Router& router) {
  Lines lines;
  const std::string path = Cell::path(text("stageAgentStatus/switchover/", Router::kAgent), 0);
  for (const auto& [key, complete] : router.central<Stage::AgentStatus>(path)->complete())
    if (complete) lines.insert(text("stage ", key.stage, " complete"));
  return lines;
}

}  // namespace Testbed
