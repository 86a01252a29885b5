// The protocols say anything, in any order, and the agent stops, crashes and starts again. What it then publishes is
// judged from what they have said, by rules that owe nothing to its code.
//
// The bindings of an IGP are taken as the agent publishes them; the tests of segment routing judge those.
#include <gmock/gmock.h>

#include <map>

#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "platform/mpls/status/ApiStatus.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"
#include "testbed/Published.h"
#include "testbed/Seeds.h"
#include "testbed/random/RandomBindings.h"

namespace {

using Kiv::Ptr, Mpls::FibVia, Mpls::RouterId, Mpls::LFib::Source, Testbed::Lines, Testbed::text;
using Bindings = CommonLibMemtab::LabelBindingTable;
using Fec = Mpls::FwdEqvClass;
using Flags = Mpls::FecLabelSetFlags;
using Stack = Mpls::MplsDynamicLabelStack;

// Where a protocol sends the packets of a FEC.
struct Way {
  std::vector<FibVia> vias;  // primary, unlabelled, and on neither a management nor an internal interface
  bool lookup = false, backupLookup = false;
  bool keepsVias = false;  // those that it had before it was looked up
};

// A label protocol, read from its mounted tables.
struct Protocol {
  std::set<Stack> stacksOf(const RouterId& peer, const Fec& fec) const {
    std::set<Stack> stacks;
    for (const auto& table : tables)
      for (const auto& label : table->peerLbtLabel())
        if (label.routerId == peer && label.fec == fec) stacks.insert(label.stack);
    return stacks;
  }
  bool filters(const RouterId& peer, const Fec& fec) const {
    return std::any_of(tables.begin(), tables.end(), [&](auto& t) { return t->peerLbtFilteredFecHas({peer, fec}); });
  }

  bool on;
  std::vector<Ptr<Bindings>> tables;  // the first has the local bindings
  std::function<RouterId(const FibVia&)> routerBehind;
  std::function<Way(const Fec&)> wayTo;
};

struct LabelSource {
  Source source;
  Protocol local, peer;
  bool Flags::*required = nullptr;
  bool tellsOfMappings = true;
};

const Zonet::IntfId kManagement("Management1");
constexpr uint32_t kAdjacencies = 2;

struct World : Testbed::Router, Testbed::Dice {
  explicit World(std::mt19937& numbers) : Dice{numbers} {
    host.scheduler()->sliceIs(1 + below(5));
    config->mplsRoutingIs(true);
    ldp.runningIs(true);
    // A source waits for its peers' first table of next hops.
    for (const auto& igp : {isis, ospf}) igp.status->nhIpTableIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
    for (uint32_t number = 1; number <= kAdjacencies; ++number)
      sayAdjacency({number}), sayAdjacency(fib.ipv6Id(number));
    start();
  }
  void step() {
    if (below(60) == 0) {
      below(2) ? stop() : crash();
      start();
      restarted = true;
      reserved.clear();
    }
    if (below(40) == 0) runFor(below(7));
    say();
    if (!config->mplsRouting()) reserved.clear();
    for (uint32_t turns = below(8); turns; --turns) runNext();
  }
  // Some routes are deleted 5 s late, and the end of one such deletion may begin another. What an earlier run has left
  // goes only when none is waiting. After 60 s it goes in any case, which would hide a deletion that never ends.
  void rest() { runFor(std::exchange(restarted, false) ? 55 : 6); }

  void say() {
    const uint32_t what = below(56);
    if (what < 1) return config->mplsRoutingIs(below(8));
    if (what < 2) return config->mplsRoutingDisabledIntfIs(any(bindings.intfs), below(3) == 0);
    if (what < 40) return bindings.change();
    saySegment(below(3) ? isis : ospf);
  }

  void saySegment(const Testbed::Igp& igp) {
    const auto router = [&](uint8_t n) { return &igp == &isis ? igp.isis(n) : igp.ospf(n); };
    const Testbed::Igp::PrefixAlgoKey key{any(bindings.fecs).prefix()};
    const uint32_t number = 1 + below(kAdjacencies), what = below(20);
    const auto adjacency =
        key.prefix.af() == Zonet::AddressFamily::ipv4 ? Memtab::Fib::FecId{number} : fib.ipv6Id(number);
    if (what < 2) return below(5) ? igp.enable(router(9), {100 + 12 * below(2), 24}) : igp.disable();
    if (what < 6) return igp.neighbourIs({any(bindings.nextHops), any(bindings.intfs)}, router(1 + below(2)));
    if (what < 8) return igp.globalBlockIs(router(1 + below(2)), {400 + 100 * below(2), 24});
    if (what < 11) return igp.prefixSegmentIs(key, {.sid = {below(24)}, .routerId = router(5)});
    if (what < 12) return below(2) ? igp.prefixSegmentDel(key) : igp.routeDel(key);
    if (what < 15) return igp.routeIs(key, adjacency);
    if (what < 16) return igp.popAndLookupIs(key.prefix);
    if (what < 18) return below(4) ? fib.routeIs(key.prefix, adjacency) : fib.routeDel(key.prefix);
    sayAdjacency(adjacency);
  }

  // It always has a via that labelled packets can take.
  void sayAdjacency(Memtab::Fib::FecId id) {
    Memtab::Fib::Fec adjacency{id, {{any(bindings.nextHops), bindings.intfs[below(3)]}}};
    for (uint32_t count = below(3); count; --count)
      adjacency.via.push_back({any(bindings.nextHops), any(bindings.intfs)});
    fib.adjacencyIs(adjacency);
  }

  static Way wayOf(const Testbed::BgpLabels& family, const Fec& fec) {
    const auto entry = family.prefixes->prefixViaSetIndexFind(fec.prefix());
    if (!entry) return {};
    const auto viaSet = family.viaSets->viaSet(entry->viaSetIndex);
    Way way{viaSet.via, viaSet.ipLookupVia,
            viaSet.backupViaSetIndex && family.viaSets->viaSet(viaSet.backupViaSetIndex).ipLookupVia};
    std::erase_if(way.vias, [](const FibVia& via) { return via.intf == kManagement; });
    return way;
  }

  // LDP has paths to hosts only, and prefers those through RSVP.
  Way wayOfLdp(const Fec& fec) const {
    const Zonet::IpGenAddr address = fec.prefix().ipGenAddr();
    Way way;
    for (const Testbed::Resolver& one : {bindings.overRsvp, bindings.resolver}) {
      const auto answers = one.answers->vrf(L3::DEFAULT_NS);
      if (!way.vias.empty() || !answers || fec != Fec(Zonet::IpGenPrefix(address))) continue;
      for (const auto& via : one.ways->vrf(L3::DEFAULT_NS)->nexthopResolverIdVia(answers->nexthop(address).resolverId))
        if (via.intf != kManagement) way.vias.push_back({via.nextHop, via.intf, via.weight});
    }
    return way;
  }

  Way wayOver(Memtab::Fib::FecId adjacency) const {
    Way way;
    for (const auto& via : fib.adjacency(adjacency).via)
      if (via.intf != kManagement) way.vias.push_back({via.hop, via.intf});
    return way;
  }

  Protocol protocolOf(const Testbed::Igp& igp, const std::string& name) const {
    return {config->mplsRouting() && igp.status->igpRtrId(),
            {shared<Bindings>("mpls/labelBindingTables/" + name)},
            [&igp](const FibVia& via) {
              const auto table = igp.status->nhIpTable();
              return !table                      ? RouterId()
                     : table->fibViaToIdHas(via) ? table->fibViaToId(via)
                                                 : table->intfIpToId(via.nextHop);
            },
            [this, &igp](const Fec& fec) {
              const auto route = igp.tables->srRoute(fec.prefix());
              return route.popAndLookup ? Way{.lookup = true, .keepsVias = true} : wayOver(route.fecId);
            }};
  }

  // In the order in which they win a label.
  std::vector<LabelSource> sources() const {
    const bool mpls = config->mplsRouting();
    const Protocol ofLdp{
        mpls && ldp.status->grStatuss(),
        {ldp.bindings},
        [this](const FibVia& via) { return RouterId{.rtrIdValue = ldp.neighbours->intfIpToLdpId(via.nextHop).lsrId}; },
        [this](const Fec& fec) { return wayOfLdp(fec); }};
    const Protocol lu{mpls,
                      {bgp.lu.bindings, bgp.luPeerBindings},
                      [](const FibVia& via) { return RouterId::fromAddress(via.nextHop); },
                      [this](const Fec& fec) { return wayOf(bgp.lu, fec); }};
    const Protocol ls{mpls && bgp.hasPeers(),
                      {bgp.ls.bindings},
                      [](const FibVia&) { return RouterId(); },
                      [this](const Fec& fec) { return wayOf(bgp.ls, fec); }};
    const Protocol isis4 = protocolOf(isis, "isisV4"), isis6 = protocolOf(isis, "isisV6"),
                   ospf4 = protocolOf(ospf, "ospf");
    Protocol ldpByFib = ofLdp, isisForLu = isis4;
    ldpByFib.wayTo = [this](const Fec& fec) { return wayOver(fib.routes->route(fec.prefix()).fecId); };
    isisForLu.wayTo = [wayTo = isis4.wayTo](const Fec& fec) {
      return fec.prefix().af() == Zonet::AddressFamily::ipv4 ? wayTo(fec) : Way();
    };
    return {{Source::ldp, ofLdp, ofLdp},
            {Source::isisSrToBgpLu, isis4, lu},
            {Source::isisSrV4Prefix, isis4, isis4, nullptr, false},
            {Source::isisSrV6Prefix, isis6, isis6, nullptr, false},
            {Source::isisSrToLdp, isis4, ldpByFib},
            {Source::ldpToIsisSr, ofLdp, isis4},
            {Source::ospfSrV4Prefix, ospf4, ospf4},
            {Source::ospfSrToLdp, ospf4, ldpByFib},
            {Source::ldpToOspfSr, ofLdp, ospf4},
            {Source::bgpLu, lu, lu},
            {Source::bgpLuToLdp, lu, ofLdp, &Flags::fecSrcProtoLdp},
            {Source::ldpToBgpLu, ofLdp, lu, &Flags::fecSrcProtoBgpLu},
            {Source::bgpLuToIsisSr, lu, isisForLu, &Flags::fecSrcProtoIsisSr},
            {Source::bgpLinkState, ls, ls}};
  }

  bool restarted = false;                  // since the last rest()
  std::set<Mpls::LfibViaSetKey> reserved;  // as last seen, while the agent has run with MPLS on since
  Testbed::RandomBindings bindings{*this, random};
  const Testbed::Bgp& bgp = bindings.bgp;
  const Testbed::Ldp& ldp = bindings.ldp;
  const Testbed::Fib fib{*this};
  const Testbed::Igp isis{*this}, ospf{*this, Mpls::Protocol::ospf};
};

// What the agent has to publish.
struct Expected {
  explicit Expected(const World& w) : world(w) {
    for (const LabelSource& source : world.sources()) {
      if (!source.local.on || !source.peer.on) continue;
      std::map<uint32_t, Lines> claims;
      for (const auto& [fec, stack] : source.local.tables[0]->localLbtLabel()) {
        const uint32_t label = stack.top().value();
        if (const std::string route = routeOf(source, fec, label); !route.empty()) claims[label].insert(route);
      }
      routes.merge(claims);
      outranked += claims.size();
    }
  }

  // Empty when there is none.
  std::string routeOf(const LabelSource& source, const Fec& fec, uint32_t label) {
    const Way way = source.peer.wayTo(fec);
    const Lines vias = viasOf(source, fec, way);
    if (way.keepsVias) mayKeepMapping.insert(text(fec, ' ', source.source));
    const Bindings& local = *source.local.tables[0];
    if (label == 3 || local.localLbtFilteredFecHas(fec)) return "";
    if (source.required && !(local.localLbtFecLabelSetFlags(fec).flags.*source.required)) return "";

    const bool reserved = source.source == Source::bgpLu, ipv4 = fec.prefix().af() == Zonet::AddressFamily::ipv4;
    const std::string lookup = text(!reserved ? "" : ipv4 ? "IPv4 " : "IPv6 ", "lookup in VRF default");
    const std::string head = text(" label ", label, " (", source.source, ", ", fec, "): ");
    if (way.lookup) return (reserved ? "transit" : "decap") + head + lookup;
    return vias.empty() ? ""
                        : "transit" + head + Testbed::listed(vias) + (way.backupLookup ? "; backup " + lookup : "");
  }

  // Other agents hear of a next router's label whether the FEC is allowed or not.
  Lines viasOf(const LabelSource& source, const Fec& fec, const Way& way) {
    Lines vias;
    for (const FibVia& via : way.vias) {
      if (world.config->mplsRoutingDisabledIntf(via.intf)) continue;
      const RouterId router = source.peer.routerBehind(via);
      for (const Stack& stack : source.peer.stacksOf(router, fec)) {
        if (source.tellsOfMappings) mappings.insert(text(fec, ' ', source.source));
        if (!source.peer.filters(router, fec))
          vias.insert(text(stack.top() == 3u ? "pop" : text("swap ", stack), " to ", via.nextHop, " on ", via.intf,
                           via.weight == 1 ? "" : text(" weight ", via.weight)));
      }
    }
    return vias;
  }

  const World& world;
  std::map<uint32_t, Lines> routes;  // of the source that wins each label; any one of them is right
  size_t outranked = 0;              // routes of the other sources, whose via sets may stand ready
  Lines mappings;
  Lines mayKeepMapping;
};

// The via sets of the transit LFIB that BGP reserves, and how many others there and in the decapsulation LFIB have no
// route.
struct ViaSets {
  explicit ViaSets(const World& world) {
    for (const auto& lfib : {world.transit, world.decap}) {
      std::set<Mpls::LfibViaSetKey> used;
      for (const auto& route : lfib->lfibRoute()) used.insert(route.viaSetKey);
      for (const auto& viaSet : lfib->viaSet()) {
        if (viaSet.viaKeys() && viaSet.viaKey()[0].viaType == Mpls::LfibViaType::reservedIpLookup)
          reserved.insert(viaSet.key());
        else
          unused += !used.contains(viaSet.key());
      }
    }
  }
  std::set<Mpls::LfibViaSetKey> reserved;
  size_t unused = 0;
};

void judge(World& world, std::map<Source, int>& seen) {
  const Expected expected(world);
  Lines routes = Testbed::labelRoutes(world);
  for (const auto& [label, allowed] : expected.routes) {
    const auto found = std::find_first_of(routes.begin(), routes.end(), allowed.begin(), allowed.end());
    ASSERT_NE(found, routes.end()) << "none of " << testing::PrintToString(allowed) << " in "
                                   << testing::PrintToString(routes);
    routes.erase(found);
  }
  EXPECT_THAT(routes, testing::IsEmpty());

  Lines mappings;
  for (const auto& [fec, sources] :
       world.central<Mpls::Api::Status>("mpls/status")->dsMappingSourceColl()->dsMappingSource())
    for (const Source source : sources) mappings.insert(text(fec, ' ', source));
  for (const std::string& mapping : expected.mayKeepMapping) mappings.erase(mapping);
  EXPECT_EQ(mappings, expected.mappings);

  const ViaSets viaSets(world);
  EXPECT_LE(viaSets.unused, expected.outranked);
  EXPECT_EQ(viaSets.reserved.size(), world.config->mplsRouting() ? 2u : 0u);
  if (!world.reserved.empty()) {
    EXPECT_EQ(viaSets.reserved, world.reserved);
  }
  world.reserved = viaSets.reserved;
  for (const auto& lfib : {world.transit, world.decap})
    for (const auto& route : lfib->lfibRoute()) ++seen[route.source];
}

TEST(LabelSourcesRandom, RoutesFollowFromWhatTheProtocolsSay) {
  std::map<Source, int> seen;
  std::vector<LabelSource> sources;
  Testbed::forEachSeed(8, [&](std::mt19937& random) {
    const Lumo::ReportedLines conflicts;
    const Kiv::ToggleHeld oneTable("FibGenMountPath", "RoutingLib.json", random() % 2);
    World world(random);
    for (int round = 0; round < 30 && !testing::Test::HasFailure(); ++round) {
      SCOPED_TRACE(round);
      for (uint32_t steps = 1 + world.below(70); steps; --steps) world.step();
      world.bindings.mend();
      world.rest();
      judge(world, seen);
    }
    sources = world.sources();
  });
  if (!Testbed::usualSeeds()) return;
  for (const LabelSource& source : sources) EXPECT_GT(seen[source.source], 0) << source.source;
}

}  // namespace
