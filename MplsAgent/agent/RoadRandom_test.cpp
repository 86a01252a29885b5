#include <gmock/gmock.h>

#include <map>
#include <set>

#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "testbed/RandomLfib.h"
#include "testbed/Seeds.h"
#include "testbed/TestAgent.h"

namespace MplsAgent {
namespace {

using Kiv::Ptr;
using Mpls::LfibStatus, Mpls::LFib::Source;

constexpr uint32_t kFecs = 5, kNextHops = 4, kRouters = 3;
constexpr const char* kOutputLfibs[] = {"mpls/decapLfib", "mpls/transitLfib", "mpls/pseudowireLfib",
                                        "mpls/evpnEthernetSegmentFilterLfib"};

// The agents around this one say anything, in any order, also while it tells them something; and it stops, crashes and
// starts again.
struct RandomRoad : AgentHost {
  using Resolver = Testbed::Resolver;

  explicit RandomRoad(std::mt19937& numbers) : random(numbers) {
    struct Meddler final : Kiv::StateMachine {
      explicit Meddler(RandomRoad* road) {
        const auto meddle = [road](auto&) {
          if (road->below(10) == 0) road->say();
        };
        watch<LfibStatus::lfibRouteAttr>(road->transit, meddle);
        watch<Tunnel::TunnelTable::LdpTunnelTable::entryAttr>(road->tunnels, meddle);
      }
      void handleInitialized() override {}
    };
    host.scheduler()->sliceIs(1 + below(5));
    meddler = Kiv::machine<Meddler>(this);
  }

  uint32_t below(uint32_t end) { return static_cast<uint32_t>(random() % end); }

  void step() {
    switch (below(40)) {
      case 0:
        if (std::exchange(running, false)) host.crash("Mpls");
        break;
      case 1:
        if (std::exchange(running, false)) host.stop("Mpls");
        break;
      case 2:
        host.switchover();
        break;
      case 3:
      case 4:
      case 5:
        if (!std::exchange(running, true)) start();
        break;
      case 6:
        host.scheduler()->runFor(below(8));
        break;
      default:
        say();
        for (uint32_t turns = below(6); turns; --turns) host.scheduler()->runNext();
    }
  }

  static Zonet::IpGenAddr address(uint32_t f) { return Zonet::IpGenAddr("10.0.0." + std::to_string(f)); }
  static Mpls::FwdEqvClass fec(uint32_t f) {
    return Mpls::FwdEqvClass(address(f).stringValue() + (f == 0 ? "/24" : "/32"));
  }
  static Zonet::IpGenAddr nextHop(uint32_t i) { return Zonet::IpGenAddr("10.0.1." + std::to_string(i)); }
  static Zonet::IntfId intf(uint32_t i) { return Zonet::IntfId("Ethernet" + std::to_string(1 + i % 2)); }

  void say() {
    const bool on = below(4);
    const auto f = fec(below(kFecs));
    const auto lsr = static_cast<uint8_t>(1 + below(kRouters));
    const Mpls::RouterId router{.rtrIdValue = {lsr, lsr, lsr, lsr}};
    const Zonet::MplsLabel label(3 + below(5));
    const Resolver& one = resolvers[below(2)];
    switch (below(18)) {
      case 0:
        return config->mplsRoutingIs(below(8));
      case 1:
        if (below(8) == 0) return void(ldp.status->grStatusDel(defaultVrf));
        if (!on) ldp.neighbours = Lumo::make<Ldp::LdpIdIntfIpMappingTable>();
        return ldp.status->grStatusIs(defaultVrf)->mappingTableIs(ldp.neighbours);
      case 2:
        return config->mplsRoutingDisabledIntfIs(intf(below(2)), !on);
      case 3:
        return config->labelPhpModeIs({on ? Mpls::TtlMode::uniform : Mpls::TtlMode::pipe, Mpls::TtlMode::none});
      case 4:
      case 5: {
        const auto hop = nextHop(below(kNextHops));
        if (on) return ldp.neighbours->intfIpToLdpIdIs(hop, {.lsrId = router.rtrIdValue});
        return void(ldp.neighbours->intfIpToLdpIdDel(hop));
      }
      case 6:
      case 7:
        if (on) return ldp.bindings->localLbtLabelIs({f, {label}});
        return void(ldp.bindings->localLbtLabelDel({f, {label}}));
      case 8:
      case 9:
        if (on) return ldp.bindings->peerLbtLabelIs({router, f, {label}});
        return void(ldp.bindings->peerLbtLabelDel({router, f, {label}}));
      case 10:
        if (!on) return ldp.bindings->localLbtFilteredFecIs({f});
        return void(ldp.bindings->localLbtFilteredFecDel(f));
      case 11:
        if (on) return ldp.bindings->peerLbtUseEntropyLabelIs({router, f});
        return void(ldp.bindings->peerLbtUseEntropyLabelDel({router, f}));
      case 12:
      case 13: {
        const auto vrf = one.answers->vrfIs(defaultVrf);
        if (!on) return void(vrf->nexthopDel(f.prefix().ipGenAddr()));
        return vrf->nexthopIs(f.prefix().ipGenAddr(), {{1 + below(3)}, {.metric = below(2), .preference = 110}});
      }
      case 14:
      case 15: {
        Routing::NexthopResolverIdVia vias;
        for (uint32_t i = 0; i < kNextHops; ++i)
          if (below(3) == 0) vias.insert({.nextHop = nextHop(i), .intf = intf(i), .weight = 1 + below(2)});
        return one.ways->vrfIs(defaultVrf)->nexthopResolverIdViaIs({1 + below(3)}, vias);
      }
      default: {
        const auto& [source, lfib] = lfibsOfOthers[below(3)];
        return Testbed::changeLfib(*lfib, random, source);
      }
    }
  }

  // Everything has been answered, and no more delay runs.
  void settle() {
    meddler = nullptr;
    if (!std::exchange(running, true)) start();
    for (const Resolver& one : resolvers) {
      const auto vrf = one.ways->vrfIs(defaultVrf);
      for (uint32_t id = 1; id <= 3; ++id)
        if (!vrf->nexthopResolverIdViaHas({id})) vrf->nexthopResolverIdViaIs({id}, {});
    }
    host.scheduler()->runFor(600);
  }

  std::map<uint32_t, std::set<Mpls::FwdEqvClass>> claimants() const {
    std::map<uint32_t, std::set<Mpls::FwdEqvClass>> result;
    for (const auto& claim : ldp.bindings->localLbtLabel()) result[claim.stack.top().value()].insert(claim.fec);
    return result;
  }

  // As if the agent had never been there.
  void forget() {
    host.stop("Mpls");
    for (const char* path : kOutputLfibs) {
      const auto lfib = shared<LfibStatus>(path);
      lfib->lfibRouteDelAll();
      lfib->viaSetDelAll();
      LfibStatus::viaTables([&]<class Table>() {
        for (const auto& via : Table::of(*lfib)) Table::del(*lfib, via.key());
      });
    }
    shared<Tunnel::TunnelTable::LdpTunnelTable>("tunnel/tunnelTable/ldp")->entryDelAll();
    for (const Resolver& one : resolvers) one.questions->vrfDelAll();
    const auto status = central<Mpls::Api::Status>("mpls/status");
    status->extraForwardingInfoDelAll();
    status->dsMappingSourceColl()->dsMappingSourceDelAll();
  }

  std::mt19937& random;
  bool running = false;
  Ptr<Kiv::StateMachine> meddler;
  const Resolver resolvers[2] = {resolver, Resolver(*this, Resolver::kOverRsvp)};
  const std::pair<Source, Ptr<LfibStatus>> lfibsOfOthers[3] = {
      {Source::bgpL2Evpn, shared<LfibStatus>("mpls/protoLfibInputDir/bgpL2Evpn")},
      {Source::rsvp, shared<LfibStatus>("mpls/protoLfibInputDir/rsvp")},
      {Source::mldp, shared<LfibStatus>("mpls/protoLfibInputDir/mldp")}};
};

// What the agent publishes, without the numbers that it gives away.
struct Published {
  explicit Published(RandomRoad& road) {
    for (const char* path : kOutputLfibs) add(path, *road.shared<LfibStatus>(path));
    for (auto tunnel : road.tunnels->entry()) {
      tunnel.tunnelId = {};
      std::set<std::string> vias;
      for (const auto& via : tunnel.via) vias.insert(Kiv::valueToStrep(via));
      tunnel.via = {};
      text["tunnel to " + tunnel.tep.stringValue()] += Kiv::valueToStrep(tunnel) + testing::PrintToString(vias);
    }
    for (const auto& resolver : road.resolvers)
      for (const auto& vrf : resolver.questions->vrf())
        for (const auto& address : vrf.nexthop()) text["asked for " + address.stringValue()] += "yes ";
    const auto status = road.central<Mpls::Api::Status>("mpls/status");
    for (const auto& source : status->extraForwardingInfo())
      for (const auto& info : source.fecForwardingInfo())
        text["entropy label for " + info.fec().stringValue()] += info.downstreamElc() ? "yes " : "no ";
    for (const auto& mapping : status->dsMappingSourceColl()->dsMappingSource())
      for (const Source source : mapping.value)
        text["sources with labels for " + mapping.k.stringValue()] += Kiv::valueToStrep(source) + " ";
  }

  // Nothing more is said of this label, nor how many entries there are.
  void forgetLabel(uint32_t label) {
    const std::string key = Kiv::valueToStrep(Mpls::RouteKey::fromLabel(label));
    std::erase_if(text, [&](const auto& line) {
      return line.first.ends_with(key) || line.first.starts_with("via sets in") || line.first.starts_with("vias in");
    });
  }

  std::map<std::string, std::string> text;
  std::map<uint32_t, Mpls::FwdEqvClass> ldpRoutes;  // by label

 private:
  void add(const std::string& name, const LfibStatus& lfib) {
    for (const auto& route : lfib.lfibRoute()) {
      const std::string key = name + " " + Kiv::valueToStrep(route.routeKey);
      auto shown = route;
      shown.viaSetKey = {};
      text[key] = Kiv::valueToStrep(shown) + vias(lfib, route.viaSetKey);
      if (route.source == Source::ldp) ldpRoutes[route.routeKey.topLabel().value()] = route.fec;
    }
    text["via sets in " + name] = std::to_string(lfib.viaSets());
    LfibStatus::viaTables([&]<class Table>() {
      for (const auto& via : Table::of(lfib)) text["vias in " + name] += via.key().source == Source::ldp ? "l" : "o";
    });
    std::sort(text["vias in " + name].begin(), text["vias in " + name].end());
  }
  static std::string vias(const LfibStatus& lfib, const Mpls::LfibViaSetKey& key) {
    const auto viaSet = lfib.viaSetFind(key);
    if (!viaSet) return " without vias";
    std::multiset<std::string> found;
    for (const auto& via : viaSet->viaKey()) found.insert("via " + describe(lfib, via));
    for (const auto& via : viaSet->backupViaKey()) found.insert("backup " + describe(lfib, via));
    return testing::PrintToString(found);
  }
  static std::string describe(const LfibStatus& lfib, const Mpls::LfibViaKey& key) {
    std::string result = "missing";
    LfibStatus::viaTable(key.viaType, [&]<class Table>() {
      if (auto via = Table::find(lfib, key)) {
        if (key.source == Source::ldp) via->viaKey = {};
        result = Kiv::valueToStrep(*via);
      }
    });
    return result;
  }
};

TEST(RoadRandomTest, LeadsWhereAFreshAgentGets) {
  size_t routes = 0, tunnels = 0, contested = 0;
  Testbed::forEachSeed(300, [&](std::mt19937& random) {
    const Lumo::ReportedLines conflicts;
    RandomRoad road(random);
    for (int i = 0; i < 300; ++i) road.step();
    road.settle();
    Published found(road);
    road.forget();
    road.start();
    road.settle();
    Published expected(road);
    routes += expected.ldpRoutes.size();
    tunnels += road.tunnels->entrys();
    // Any FEC that claims a label may hold it.
    for (const auto& [label, claimants] : road.claimants()) {
      if (claimants.size() < 2) continue;
      ++contested;
      for (Published* published : {&found, &expected}) {
        const auto holder = published->ldpRoutes.find(label);
        EXPECT_TRUE(holder == published->ldpRoutes.end() || claimants.contains(holder->second)) << label;
        published->forgetLabel(label);
      }
    }
    for (auto line = found.text.begin(); line != found.text.end();) {
      const auto same = expected.text.find(line->first);
      const bool equal = same != expected.text.end() && same->second == line->second;
      if (equal) expected.text.erase(same);
      line = equal ? found.text.erase(line) : std::next(line);
    }
    EXPECT_EQ(found.text, expected.text);
  });
  if (!Testbed::usualSeeds()) return;
  EXPECT_GT(routes, 100u);
  EXPECT_GT(tunnels, 100u);
  EXPECT_GT(contested, 100u);
}

}  // namespace
}  // namespace MplsAgent
