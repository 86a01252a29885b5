// Static configuration in the running agent, under random changes of all its inputs and with crashes. At rest, what is
// published is held against a model that is computed from the inputs alone.
#include <gmock/gmock.h>

#include "platform/kiv/value/Text.h"
#include "testbed/Hardware.h"
#include "testbed/Published.h"
#include "testbed/Seeds.h"
#include "testbed/TestAgent.h"
#include "testbed/random/RandomStatic.h"

namespace MplsAgent {
namespace {

using Kiv::Ptr;
using Mpls::LfibStatus;
using Mpls::Via;
using Testbed::FibResolver;
using Testbed::Lines;
using Testbed::StaticConfig;
using Testbed::text;
using Zonet::AddressFamily;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::MplsLabel;
using Zonet::MplsLabelAction;

using Routes = std::map<MplsLabel, std::string>;

// All inputs, and the agent.
struct World : AgentHost {
  explicit World(std::mt19937& random) : inputs(*this, random) {}

  Testbed::RandomStatic inputs;
  const Testbed::Fib fib{*this};
  const StaticConfig statics{*this};
  const FibResolver unicast{*this}, multicast{*this, FibResolver::kMulticast};
  const Testbed::Links links{*this};
  const Testbed::Vrfs vrfs{*this};
  const Testbed::Hardware hardware{*this};
  const Ptr<Tunnel::TunnelTable::StaticTunnelTable> tunnelTable =
      shared<Tunnel::TunnelTable::StaticTunnelTable>("tunnel/tunnelTable/static");
};

// What must be published for the inputs as they stand.
class Model {
 public:
  explicit Model(const World& world) : w_(world) {
    // Goes from the least preferred input to the most preferred, because take overwrites: of
    // routes with the same label and metric, that of cli wins.
    for (const std::string& name : {w_.inputs.controllers[1], w_.inputs.controllers[0]})
      if (const auto input = Lumo::cast<Mpls::RouteConfigInput>(w_.statics.controllers->entityPtr(name))) take(*input);
    take(*w_.statics.cli);
    // Routes with a label that can't go on the wire count here too, though none of them is
    // published below.
    wantsVrf = w_.config->mplsRouting() && !configured_.empty();
    if (wantsVrf && w_.unicast.serves())
      for (const auto& [rkm, route] : configured_)
        if (rkm.routeKey.label.isOnWire()) addRoute(*route);
    if (w_.multicast.serves())
      for (const MplsLabel label : w_.inputs.multicastLabels) addMulticastRoute(label);
  }

  bool wantsVrf = false;
  Routes routes;
  std::set<Mpls::RouteKeyAndMetric> waiting;  // for an adjacency
  // Filled while the routes are worked out, also with next hops that lead nowhere yet: their
  // questions must stay open for an answer to come.
  std::set<IpGenAddr> hops, multicastHops;

 private:
  void take(const Mpls::RouteConfigInput& input) {
    for (const Mpls::Route& route : input.route()) configured_[route.rkm()] = &route;
  }

  bool usable(const Via& via) const {
    if (via.labelAction == MplsLabelAction::swap && !via.labelStack.top().isOnWire()) return false;
    if (!via.trackBgpPeer) return true;
    const auto peers = w_.links.bgpPeers();
    // A via that names no peer of its own tracks its next hop. Without a table of peers, or
    // without this peer in it, the via isn't usable.
    const auto peer =
        peers ? peers->bgpPeerInfoStatusEntry(via.bgpPeer ? IpGenAddr(via.bgpPeer) : via.nextHop) : nullptr;
    return peer && static_cast<int>(peer->bgpPeerSessionStatus()) == 6;
  }

  // Where the via leads: " to 10.0.0.1 on Ethernet1".
  Lines waysOf(const Mpls::Route& route, const Via& via) {
    const std::string to = via.nextHop ? text(" to ", via.nextHop) : "";
    if (via.nexthopGroupName) {
      const auto group = w_.links.groups->nexthopGroupEntryFind(via.nexthopGroupName);
      return group ? Lines{text(to, " on ", Zonet::FecIdIntfId::nexthopGroupIdToIntfId(group->id))} : Lines{};
    }
    if (via.intf) return {text(to, " on ", via.intf)};
    hops.insert(via.nextHop);
    const auto answer = answerFor(w_.unicast, via.nextHop);
    // A prefix of length 0 is the default route, which resolves a next hop only if the
    // configuration allows it.
    if (!answer.fecId || (answer.prefix.len() == 0 && !w_.config->nexthopResolutionAllowDefaultRoute())) return {};
    const auto fec = w_.fib.tableOf(answer.fecId).fecFind(answer.fecId);
    // The resolver already names an adjacency that the FIB doesn't have. The route waits, and
    // check lets one that is published stay meanwhile.
    if (!fec) waiting.insert(route.rkm());
    if (!fec || fec->nhgId != Memtab::Fib::Fec::kNoNexthopGroup) return {};
    Lines ways;
    // Ways from backupViaStart on are backups and don't count; 0 means that there are none. With
    // four ways and a start of 3, ways 0, 1 and 2 are used.
    for (uint32_t i = 0; i < fec->via.size() && (!fec->backupViaStart || i < fec->backupViaStart); ++i) {
      const auto& way = fec->via[i];
      // Without a gateway, the next hop is itself on the link, so the text names the via's own
      // address.
      const bool connected = way.hop == IpGenAddr("0.0.0.0");
      if (!way.mplsLabel) ways.insert(text(connected ? to : text(" to ", way.hop), " on ", way.intf));
    }
    return ways;
  }

  // They come in the order of their metrics.
  void addRoute(const Mpls::Route& route) {
    const auto [key, metric] = route.rkm();
    Lines vias;
    for (const Via& via : route.via()) {
      if (!usable(via)) continue;
      const bool pop = via.labelAction == MplsLabelAction::pop;
      const Lines ways = waysOf(route, via);
      const auto fecId = answerFor(w_.unicast, via.nextHop).fecId;
      // A group or an interface gives at most one way, so more than one means that fecId comes
      // from the same answer as the ways. Under label 100, a swap to 100 with two ways becomes
      // "forward over adjacency", while a swap to 200 lists both.
      if (w_.hardware.features->lfibOptimizationSupported() && w_.config->optimizeStaticRoutes() && route.vias() == 1 &&
          ways.size() > 1 && fecId.value != w_.inputs.kOddAdjacency && (pop || via.labelStack.top() == key.label))
        vias.insert(text(pop ? "pop" : "forward", " over adjacency ", fecId.value));
      else
        for (const std::string& way : ways) vias.insert((pop ? "pop" : text("swap ", via.labelStack.top())) + way);
    }
    // Since emplace keeps the first, the lowest metric that has a via wins. If metric 10 resolves
    // to nothing, metric 20 is published.
    if (!vias.empty())
      routes.emplace(key.label,
                     text("2 metric ", +metric, " version ", route.versionId(), ": ", Testbed::listed(vias)));
  }

  void addMulticastRoute(MplsLabel label) {
    const Mpls::LfibCorestoreMplsViaSet viaSet = w_.statics.multicast->mplsViaSet(label);
    Lines vias;
    if (w_.vrfs.multicastCli->vrfLabelHas(label)) vias.insert("multicast IPv4 lookup as from Pmsi1");
    for (const auto& [hop, via] : viaSet.mplsVia) {
      if (!via.labelOperation.labelStack.top().isOnWire()) continue;
      multicastHops.insert(hop);
      const auto fecId = answerFor(w_.multicast, hop).fecId;
      const auto fec = w_.fib.tableOf({1}).fec(fecId);  // never that of IPv6 alone
      // Only the first way counts, because each next hop gets one copy. The text keeps the next
      // hop as configured.
      if (!fec.via.empty())
        vias.insert(text("swap ", via.labelOperation.labelStack, " to ", hop, " on ", fec.via[0].intf));
    }
    if (!vias.empty()) routes[label] = "3 metric 0 version 0: a copy each: " + Testbed::listed(vias);
  }

  static Routing::NexthopStatusEntry answerFor(const FibResolver& resolver, const IpGenAddr& hop) {
    return resolver.answers->vrf(resolver.vrf)->nexthop(hop);
  }

  const World& w_;
  std::map<Mpls::RouteKeyAndMetric, const Mpls::Route*> configured_;
};

// Sees that the LFIB of a source is whole at every change.
struct WholenessCheck final : Kiv::StateMachine {
  explicit WholenessCheck(const Ptr<LfibStatus>& lfib) {
    // Runs at every change of these tables, so it finds a route whose via set, or a via set whose
    // via, isn't there yet or has gone too early. Writers must therefore add from the via up and
    // delete from the route down.
    const auto check = [lfib](auto&) {
      for (const auto& route : lfib->lfibRoute())
        EXPECT_THAT(Testbed::describe(*lfib, route.viaSetKey), Not(testing::HasSubstr("missing")));
    };
    watch<LfibStatus::lfibRouteAttr>(lfib, check);
    watch<LfibStatus::viaSetAttr>(lfib, check);
    LfibStatus::viaTables([&]<class Table>() { watch<Table>(lfib, check); });
  }
  void handleInitialized() override {}
};

// Sees that nothing goes that the model has.
struct LossCheck final : Kiv::StateMachine {
  LossCheck(const World& world, const Model& model) {
    for (const auto& output : {world.transit, world.decap})
      watch<LfibStatus::lfibRouteAttr>(output, [&model, output](const Mpls::RouteKey& key) {
        EXPECT_TRUE(output->lfibRouteHas(key) || !model.routes.contains(key.label)) << "lost " << key.label;
      });
    keeps(world.unicast, model.hops);
    keeps(world.multicast, model.multicastHops);
  }
  void keeps(const FibResolver& resolver, const std::set<IpGenAddr>& hops) {
    using Vrfs = Routing::NexthopConfig::vrfAttr;
    // Stricter than for routes: any change of a needed question fails, even if the question comes
    // back at once. The callback refers to the model's set, so the model must outlive this
    // machine.
    watchPairs<Vrfs, Routing::NexthopVrfConfig::nexthopAttr>(
        resolver.questions, [&](auto&, const IpGenAddr& hop) { EXPECT_FALSE(hops.contains(hop)) << "lost " << hop; });
  }
  void handleInitialized() override {}
};

class Play : public World, Testbed::Dice {
 public:
  Play(std::mt19937& numbers, std::map<std::string, int>& met) : World(numbers), Dice{numbers}, met_(met) {
    // A tunnel that is deleted and configured again gets a new id, so the noted one must be
    // forgotten first.
    inputs.beforeTunnelGoes = [this](const std::string& name) { tunnelIds_.erase(name); };
    host.scheduler()->sliceIs(1 + below(4));
    hardware.features->lfibOptimizationSupportedIs(!oneIn(4));
    vrfs.idIs("red", 1);
    vrfs.multicastInterfaceIs(1, IntfId("Pmsi1"));
    config->optimizeStaticRoutesIs(true);
    config->mplsRoutingIs(true);
    for (int i = 0; i < 60; ++i) inputs.change();
    begin();
  }

  void round() {
    const bool single = oneIn(2);
    for (uint32_t changes = single ? 1 : 2 + below(6); changes > 0; --changes) {
      inputs.change();
      if (!single) goOnALittle();
    }
    comeToRest();
    check(single);
    if (!oneIn(12)) return;
    const Model model(*this);
    // The inputs don't change from here on, so what the model has must stay published and asked
    // for right through the end and the new start.
    const auto losses = Kiv::machine<LossCheck>(*this, model);
    end();
    begin();
    comeToRest();
    check(false);
  }

 private:
  static Ptr<LfibStatus> lfibOfSource(unsigned number) {
    return ctx().status->lfibColl(Mpls::LFib::SourceInstance(number))->memtabLfib();
  }

  void begin() {
    start();
    // The LFIBs are looked up through the agent's status, so the checks begin only after the
    // start, and end stops them before the agent goes.
    for (unsigned source : {2, 3}) checks_.run<WholenessCheck>(lfibOfSource(source));
  }
  void end() {
    checks_.end();
    tunnelIds_.clear();
    oneIn(3) ? stop() : crash();
  }
  // A route that moves between the outputs waits for the hardware.
  void comeToRest() {
    // One pass wouldn't do: a report can set off work whose result again waits for the hardware.
    // The idle at the end takes up what the last report leaves.
    for (int i = 0; i < 3; ++i) {
      runFor(100);
      hardware.report();
    }
    idle();
  }
  void goOnALittle() {
    for (uint32_t turns = below(6); turns > 0; --turns) runNext();
    if (oneIn(3)) host.scheduler()->currentTimeIs(now() + 0.011);
    if (!oneIn(40)) return;
    // The inputs also change while no agent runs, so the next one starts on tables that no longer
    // fit them.
    end();
    for (uint32_t changes = below(4); changes > 0; --changes) inputs.change();
    begin();
  }

  static Routes routesOf(const LfibStatus& lfib) {
    Routes routes;
    for (const Mpls::LfibRoute& route : lfib.lfibRoute())
      routes[route.routeKey.label] = text(static_cast<int>(route.source), " metric ", +route.metric, " version ",
                                          route.versionId, ": ", Testbed::describe(lfib, route.viaSetKey));
    return routes;
  }
  // After a single change it is known what was published last before it.
  void check(bool single) {
    const Model model(*this);
    Routes expected = model.routes, published = routesOf(*lfibOfSource(2));
    published.merge(routesOf(*lfibOfSource(3)));
    // With MPLS routing off the outputs must be empty, even if the sources still hold routes, as
    // multicast's may.
    checkOutputs(config->mplsRouting() ? published : Routes());
    // After several changes, a waiting route may stay as it is found now; after one, only exactly
    // as it was before.
    for (const auto& [label, route] : single ? last_ : published) {
      const auto waits = [&, l = label, r = route](const auto& rkm) {
        // The space at the end keeps metric 1 from matching "2 metric 10".
        return rkm.routeKey.label == l && r.starts_with(text("2 metric ", +rkm.metric, ' '));
      };
      if (std::ranges::any_of(model.waiting, waits)) met_["held"] += expected.emplace(label, route).second;
      if (route.starts_with("3") && !multicast.serves()) expected.emplace(label, route);
    }
    EXPECT_EQ(published, expected);
    for (const auto& [label, route] : published)
      for (const char* kind : {"forward over", "pop over", "metric 90", "a copy each"})
        met_[kind] += route.find(kind) != route.npos;
    last_ = published;

    EXPECT_EQ(bool(unicast.asked()), model.wantsVrf);
    if (model.wantsVrf) checkRequests(unicast, model.hops);
    checkRequests(multicast, model.multicastHops);
    for (unsigned source : {2, 3}) checkNothingIsUnusedOrDouble(*lfibOfSource(source));
    checkTunnels();
  }
  void checkOutputs(const Routes& routes) {
    Routes forwarding, ending;
    // The parts are sorted, so a text ends with Pmsi1 only if the lookup is the sole part. With a
    // copy as well, "swap" comes after "multicast", and the route belongs in transit.
    for (const auto& [label, route] : routes) (route.ends_with("Pmsi1") ? ending : forwarding)[label] = route;
    EXPECT_EQ(routesOf(*transit), forwarding);
    EXPECT_EQ(routesOf(*decap), ending);
    met_["decapsulation alone"] += !ending.empty();
  }
  static void checkRequests(const FibResolver& resolver, const std::set<IpGenAddr>& hops) {
    ASSERT_TRUE(resolver.asked());
    if (resolver.serves()) {
      EXPECT_EQ(Testbed::setOf<IpGenAddr>(resolver.asked()->nexthop()), hops);
    }
  }
  static void checkNothingIsUnusedOrDouble(const LfibStatus& lfib) {
    Lines viaSets, vias;
    for (const Mpls::LfibRoute& route : lfib.lfibRoute()) {
      viaSets.insert(Testbed::describe(lfib, route.viaSetKey));
      const Mpls::LfibViaSet viaSet = lfib.viaSet(route.viaSetKey);
      for (const auto& via : viaSet.viaKey()) vias.insert(Testbed::describe(lfib, via));
    }
    // The sets hold each distinct description once. A via set that no route uses, or the same one
    // under two keys, makes the table larger than the set.
    EXPECT_EQ(lfib.viaSets(), viaSets.size());
    EXPECT_EQ(lfib.mplsVias() + lfib.extFecVias() + lfib.multicastIpLookupVias(), vias.size());
  }
  void checkTunnels() {
    std::map<std::string, Tunnel::TunnelTable::StaticTunnelTableEntry> expected, published;
    for (const auto& entry : tunnelTable->entry()) {
      EXPECT_TRUE(published.emplace(entry.name, entry).second) << entry.name << " twice";
      // The first id seen for a tunnel is accepted, since it depends on the order of the changes.
      // Later checks hold the tunnel to it until it is deleted or the agent ends.
      tunnelIds_.emplace(entry.name, entry.tunnelId);
    }
    for (const auto& tunnel : statics.tunnels->entry()) {
      const auto works = [&](const auto& via) {
        const bool ipv6 = tunnel.endPoint.af() == AddressFamily::ipv6;
        const auto status = ipv6 ? links.ip6->intf(via.intf) : links.ip->ipIntfStatus(via.intf);
        return tunnel.endPoint && status && status->dpRoutingEnabled();
      };
      // One usable via is enough to publish all of them, but the backup must work itself.
      if (std::ranges::any_of(tunnel.via, works))
        for (const auto& via : tunnel.via) expected[tunnel.name].via.push_back(via);
      if (works(tunnel.backupVia)) expected[tunnel.name].backupVia.push_back(tunnel.backupVia);
      if (!expected.contains(tunnel.name)) continue;
      auto& entry = expected[tunnel.name];
      entry = {tunnelIds_[tunnel.name], tunnel.endPoint, tunnel.name, entry.via, entry.backupVia};
      met_["backup alone"] += entry.via.empty();
    }
    EXPECT_EQ(published, expected);
  }

  std::map<std::string, int>& met_;
  Kiv::Machines checks_;
  Routes last_;
  std::map<std::string, Tunnel::TunnelTable::TunnelId> tunnelIds_;
};

TEST(StaticRandom, PublishesWhatTheModelSays) {
  std::map<std::string, int> met;
  Testbed::forEachSeed(30, [&](std::mt19937& random) {
    const Kiv::ToggleHeld toggle("FibGenMountPath", "RoutingLib.json", random() % 2);
    Play play(random, met);
    for (int round = 0; round < 100 && !HasFailure(); ++round) {
      SCOPED_TRACE(round);
      play.round();
    }
  });
  // Other seeds needn't meet every case, so the counts are judged only for the usual ones. They
  // show that the rare cases above have really come up.
  if (!Testbed::usualSeeds()) return;
  for (const char* kind :
       {"held", "forward over", "pop over", "metric 90", "a copy each", "decapsulation alone", "backup alone"})
    EXPECT_GT(met[kind], 0) << kind;
}

}  // namespace
}  // namespace MplsAgent
