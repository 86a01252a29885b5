/*
 * Runs FecConfigSm and the machines that publish its results, and compares what they write with a
 * result worked out from the inputs alone. World sets up two label sources that share their peers,
 * Changes edits one input at a time, and Agitator makes further edits inside the notices. Reader
 * looks at a record only after a notice, so a change that raises no changeNum shows up in
 * expectRight() as an old Said. The tests with fixed steps count the turns of the scheduler or
 * look at records while a walk still waits.
 */
#include "MplsAgent/fec/FecConfigSm.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "MplsAgent/fec/DownstreamMappingAvailSm.h"
#include "MplsAgent/fec/EntropyLabelSm.h"
#include "MplsAgent/fec/FecForwardingInfoSm.h"
#include "MplsAgent/state/DedupTunnelTable.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Seeds.h"
#include "testbed/Text.h"
#include "testbed/random/Dice.h"

namespace {
using namespace MplsAgent;
using Mpls::FibVia;
using Mpls::IntfIpToRouterIdMappingTable;
using Mpls::LabelBindingTable;
using Mpls::LabelBindingTableColl;
using Mpls::RouterId;
using Mpls::LFib::Source;
using Fec = Mpls::FwdEqvClass;
using Stack = Mpls::MplsDynamicLabelStack;
using Testbed::setOf;
using Zonet::IntfId;
using Zonet::IpGenAddr;

const Fec kFec(Zonet::IpGenPrefix("10.0.0.1/32"));
const RouterId kOne{.lblSpaceValue = 1}, kTwo{.lblSpaceValue = 2};
const FibVia kVia{.nextHop = IpGenAddr("10.0.1.1"), .intf = IntfId("Ethernet1")};

std::set<RouterId> peersThatBind(const Fec& fec, const LfibGenConfig& config) {
  std::set<RouterId> result;
  for (const auto& table : std::as_const(*config.peerLabelBindingTable()).bindingTable())
    if (table.bindingHas(fec) && table.binding(fec)->mplsLss()) result.insert(table.routerId());
  return result;
}

// What a FecConfig says to whoever makes label routes.
struct Said {
  std::set<Stack> labels;
  std::map<FibVia, RouterId> vias;
  std::set<RouterId> mapped;
  bool avail = false;
  bool operator==(const Said&) const = default;
  friend void PrintTo(const Said& said, std::ostream* out) {
    *out << testing::PrintToString(said.labels) << testing::PrintToString(said.vias)
         << testing::PrintToString(said.mapped) << (said.avail ? "available" : "");
  }

  explicit Said(const FecConfig& fecConfig)
      : labels(setOf<Stack>(fecConfig.mplsLs())),
        mapped(setOf<RouterId>(fecConfig.mappedLsr())),
        avail(fecConfig.downstreamLsrMappingAvail()) {
    for (const FibVia& via : fecConfig.via()) vias[via] = fecConfig.viaRouterIdMapping(via);
  }

  // What it has to say, from the inputs alone.
  Said(const FecConfig& fecConfig, const LfibGenConfig& config, const Mpls::RoutingInfo& routingInfo) {
    // viaAllIntf is read from the record because it is an input here: the tests write it in place
    // of the machine that resolves routes. The rest comes from the tables. The local table must
    // bind the FEC and intfIpToId() must be set, as expectRight() makes sure.
    const Fec& fec = fecConfig.fwdEqvClass();
    labels = setOf<Stack>(config.localLabelBindingTable()->binding(fec)->mplsLs());
    for (const FibVia& via : fecConfig.viaAllIntf()) {
      if (routingInfo.mplsRoutingDisabledIntfHas(via.intf)) continue;
      vias[via] = config.intfIpToId()->routerIdFromVia(via);
      // Several vias may lead to one router, which then counts once. With vias to routers 1 and 2
      // and a label from 2 alone, both vias are listed, mapped is {2} and avail becomes true.
      if (peersThatBind(fec, config).contains(vias[via])) mapped.insert(vias[via]);
    }
    avail = !mapped.empty();
  }
};

// Makes label routes of a source as others do: looks at a FEC again only when its change number has moved.
struct Reader final : Kiv::StateMachine {
  explicit Reader(const Ptr<const FecConfigMap>& m) : map(m) {
    const auto look = [this](const Fec& fec) { waiting.insert(fec); };
    // Two watches are needed: this one tells of records made and removed, the next of a changeNum
    // that moved in a record that stays.
    watch<FecConfigMap::fecConfigAttr>(map, look);
    watch<FecConfigMap::fecConfigAttr, FecConfig::changeNumAttr>(map, look);
  }
  void handleInitialized() override {
    for (const FecConfig& fecConfig : map->fecConfig()) waiting.insert(fecConfig.fwdEqvClass());
  }
  const std::map<Fec, Said>& read() {
    for (const Fec& fec : std::exchange(waiting, {})) {
      // Erasing first lets a removed record vanish, and without it emplace() would keep the former
      // entry of a changed one.
      seen.erase(fec);
      if (const auto fecConfig = map->fecConfig(fec)) seen.emplace(fec, *fecConfig);
    }
    return seen;
  }
  const Ptr<const FecConfigMap> map;
  std::set<Fec> waiting;
  std::map<Fec, Said> seen;
};

// Two label sources with the same peers, as the agent sets them up.
struct World {
  World() {
    for (Source source : {Source::ldp, Source::bgpLuToLdp}) switchOn(source);
    availability = Kiv::machine<DownstreamMappingAvailSm>(sources, published, scheduler);
  }

  // The tables are in place before the machines start. intfIpToId() stays unset, so FecConfigSm
  // makes no record until a test sets it.
  void switchOn(Source source) {
    const auto bundle = sources->lfibGenIs(source);
    bundle->lfibGenConfig()->localLabelBindingTableIs(Lumo::make<LabelBindingTable>());
    bundle->lfibGenConfig()->peerLabelBindingTableIs(peers);
    startMachines(source);
    readers[source] = Kiv::machine<Reader>(bundle->fecConfigMap());
  }
  void switchOff(Source source) {
    sources->lfibGenDel(source);
    fecConfigSm.erase(source);
  }
  // Also starts machines anew over the records that earlier ones have left.
  void startMachines(Source source) {
    const auto bundle = sources->lfibGen(source);
    if (!bundle) return;
    if (source == Source::ldp) {
      const auto peersOfLdp = bundle->lfibGenConfig()->peerLabelBindingTable();
      forwardingInfoSm = Kiv::machine<FecForwardingInfoSm>(bundle->fecConfigMap(), forwardingInfo, scheduler);
      entropyLabelSm = Kiv::machine<EntropyLabelSm>(bundle->fecConfigMap(), peersOfLdp, forwardingInfo);
    }
    fecConfigSm[source] =
        Kiv::machine<FecConfigSm>(bundle->lfibGenConfig(), bundle->fecConfigMap(), routingInfo, scheduler);
  }

  Ptr<LfibGenConfig> config(Source source = Source::ldp) const { return sources->lfibGen(source)->lfibGenConfig(); }
  Ptr<FecConfig> fecConfig(const Fec& fec = kFec) const {
    return sources->lfibGen(Source::ldp)->fecConfigMap()->fecConfig(fec);
  }

  Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Ptr<LabelBindingTableColl> peers = Lumo::make<LabelBindingTableColl>();
  Ptr<IntfIpToRouterIdMappingTable> routers = Lumo::make<IntfIpToRouterIdMappingTable>();
  Ptr<Mpls::RoutingInfo> routingInfo = Lumo::make<Mpls::RoutingInfo>();
  Ptr<LfibGenSourceColl> sources = Lumo::make<LfibGenSourceColl>("");
  Ptr<Mpls::ExtraForwardingInfo> forwardingInfo = Lumo::make<Mpls::ExtraForwardingInfo>(Source::ldp);
  Ptr<Mpls::DownstreamMappingSourceColl> published = Lumo::make<Mpls::DownstreamMappingSourceColl>();

  std::map<Source, Ptr<FecConfigSm>> fecConfigSm;
  std::map<Source, Ptr<Reader>> readers;
  Ptr<FecForwardingInfoSm> forwardingInfoSm;
  Ptr<EntropyLabelSm> entropyLabelSm;
  Ptr<DownstreamMappingAvailSm> availability;
};

// Changes anything that the machines read.
class Changes : public Testbed::Dice {
 public:
  Changes(World& w, std::mt19937& numbers) : Dice{numbers}, world_(w) {}

  // Draws from few values, so that edits often meet on the same key: four FECs, three next hops,
  // two interfaces, three routers and two labels. A source that is off is switched on again, and
  // that is the whole change.
  void change() {
    const Source source = below(3) ? Source::ldp : Source::bgpLuToLdp;
    const auto bundle = world_.sources->lfibGen(source);
    if (!bundle) return world_.switchOn(source);
    const auto config = bundle->lfibGenConfig();
    const auto local = config->localLabelBindingTable();
    const auto peers = config->peerLabelBindingTable();
    const auto routers = config->intfIpToId();
    const Fec fec(Zonet::IpGenPrefix("10.0.0." + std::to_string(below(4)) + "/32"));
    const FibVia via{.nextHop = IpGenAddr("10.0.1." + std::to_string(below(3))),
                     .intf = IntfId(below(2) ? "Ethernet1" : "Ethernet2")};
    const RouterId router{.lblSpaceValue = uint16_t(1 + below(3))};
    const Stack stack{100 + below(2)};
    const auto fecConfig = bundle->fecConfigMap()->fecConfig(fec);
    const auto peer = peers->bindingTable(router);
    const auto binding = peer ? peer->binding(fec) : nullptr;

    // Until the table of routers is set there are no records. Eight draws in nine add a local
    // label instead, so that the start mostly finds bindings to walk.
    if (!routers) return below(9) ? local->bindingIs(fec)->mplsLsIs(stack) : config->intfIpToIdIs(world_.routers);
    // The distance from one limit to the next is the weight of an edit: a label from a peer, 50 to
    // 79, comes up in 30 draws of 196, the loss of a peer's whole table, 94 and 95, in 2.
    const uint32_t what = below(196);
    if (what < 8) return local->bindingIs(fec)->fecLabelSetFlagsIs({.fecSrcProtoLdp = below(2) == 0});
    if (what < 30) return local->bindingIs(fec)->mplsLsIs(stack);
    if (what < 40) return void(local->bindingHas(fec) && local->binding(fec)->mplsLsDel(stack));
    if (what < 50) return void(local->bindingDel(fec));
    if (what < 80) return peers->bindingTableIs(router)->bindingIs(fec)->mplsLsIs(stack);
    if (what < 87) return void(binding && binding->mplsLsDel(stack));
    if (what < 94) return void(binding && peer->bindingDel(fec));
    if (what < 96) return void(peers->bindingTableDel(router));
    if (what < 106) return binding ? binding->useEntropyLabelIs(below(2)) : void();
    if (what < 120) return routers->intfIpToIdIs(via.nextHop, router);
    if (what < 125) return void(routers->intfIpToIdDel(via.nextHop));
    if (what < 128) return routers->fibViaToIdIs(via, router);
    if (what < 131) return void(routers->fibViaToIdDel(via));
    if (what < 135) return world_.routingInfo->mplsRoutingDisabledIntfIs(via.intf);
    if (what < 140) return void(world_.routingInfo->mplsRoutingDisabledIntfDel(via.intf));
    if (what < 170) return fecConfig ? fecConfig->viaAllIntfIs(via) : void();
    if (what < 180) return void(fecConfig && fecConfig->viaAllIntfDel(via));
    if (what < 190) return fecConfig ? fecConfig->metricPrefIs({.metric = below(3)}) : void();
    if (what < 192) return config->localLabelBindingTableIs(Lumo::make<LabelBindingTable>());
    if (what < 194)
      return config->intfIpToIdIs(routers == world_.routers ? Lumo::make<IntfIpToRouterIdMappingTable>()
                                                            : world_.routers);
    if (source != Source::ldp)  // EntropyLabelSm keeps to the peers that it was given
      config->peerLabelBindingTableIs(peers == world_.peers ? Lumo::make<LabelBindingTableColl>() : world_.peers);
  }

  // Acts in one notice out of four. An edit raises notices of its own, which may come back here,
  // so depth_ ends the chain: at most three edits made here lie inside one another.
  void changeInNotice() {
    if (depth_ == 3 || below(4)) return;
    ++depth_;
    change();
    --depth_;
  }

 private:
  World& world_;
  int depth_ = 0;
};

// Makes changes inside the notices of others.
struct Agitator final : Kiv::StateMachine {
  Agitator(const World& w, Changes& c) : world(w), changes(c) {}
  void handleInitialized() override {
    // Watches each source from the moment it appears. The watches are set on the tables that the
    // source has at that time, not on those that replace them later.
    followEach<LfibGenSourceColl::lfibGenAttr>(world.sources, [this](Source, auto& now, auto&) {
      if (!now) return;
      using Map = FecConfigMap;
      using Table = LabelBindingTable;
      const auto act = [this](auto&...) { changes.changeInNotice(); };
      const auto config = now->lfibGenConfig();
      watch<Map::fecConfigAttr>(now->fecConfigMap(), act);
      watch<Map::fecConfigAttr, FecConfig::changeNumAttr>(now->fecConfigMap(), act);
      watch<Map::fecConfigAttr, FecConfig::viaAllIntfAttr>(now->fecConfigMap(), act);
      watch<Map::fecConfigAttr, FecConfig::downstreamLsrAttr>(now->fecConfigMap(), act);
      watch<Map::fecConfigAttr, FecConfig::mappedLsrAttr>(now->fecConfigMap(), act);
      watch<Table::bindingAttr>(config->localLabelBindingTable(), act);
      watch<LabelBindingTableColl::bindingTableAttr>(config->peerLabelBindingTable(), act);
      watch<LabelBindingTableColl::bindingTableAttr, Table::bindingAttr>(config->peerLabelBindingTable(), act);
      watch<IntfIpToRouterIdMappingTable::intfIpToIdAttr>(config->intfIpToId(), act);
    });
  }
  const World& world;
  Changes& changes;
};

// Compares all that the machines have written with what follows from the inputs.
void expectRight(const World& world) {
  std::map<Fec, std::set<Source>> mappings;
  for (const LfibGenSource& bundle : std::as_const(*world.sources).lfibGen()) {
    SCOPED_TRACE(bundle.source());
    const LfibGenConfig& config = *bundle.lfibGenConfig();
    std::map<Fec, Said> expected;
    std::map<Fec, bool> entropyLabel;
    for (const auto& binding : std::as_const(*config.localLabelBindingTable()).binding()) {
      if (!config.intfIpToId()) break;  // until then there are no records
      const Fec& fec = binding.fec();
      // For this source, a binding without the flag needs a record only while a peer has sent a
      // label. If router 2 alone has sent one and withdraws it, the record must go.
      if (bundle.source() == Source::bgpLuToLdp && !binding.fecLabelSetFlags().fecSrcProtoLdp &&
          peersThatBind(fec, config).empty())
        continue;
      const auto fecConfig = bundle.fecConfigMap()->fecConfig(fec);
      // ASSERT_TRUE returns from this function only, so the caller has to look at HasFailure().
      ASSERT_TRUE(fecConfig) << fec;
      const Said& said = expected.emplace(fec, Said(*fecConfig, config, *world.routingInfo)).first->second;
      if (said.avail) mappings[fec].insert(bundle.source());
      // Without a mapped router the answer is no. Otherwise one mapped router that doesn't take an
      // entropy label is enough to turn it to no: with routers 1 and 2 mapped and the label taken
      // by 1 alone, false is expected.
      entropyLabel[fec] = said.avail;
      for (const auto& [via, router] : said.vias)
        if (said.mapped.contains(router) &&
            !config.peerLabelBindingTable()->bindingTable(router)->binding(fec)->useEntropyLabel())
          entropyLabel[fec] = false;
    }
    // Finds records that should have gone: the loop above asks only for FECs that are still bound.
    EXPECT_EQ(bundle.fecConfigMap()->fecConfigs(), expected.size());
    EXPECT_EQ(world.readers.at(bundle.source())->read(), expected);
    if (bundle.source() != Source::ldp) continue;
    std::map<Fec, bool> published;
    for (const auto& entry : world.forwardingInfo->fecForwardingInfo()) published[entry.fec()] = entry.downstreamElc();
    EXPECT_EQ(published, entropyLabel);
  }
  std::map<Fec, std::set<Source>> published;
  // A FEC for which no source has a mapped router must be missing altogether, since mappings holds
  // no empty sets.
  for (const auto& entry : world.published->dsMappingSource()) published[entry.k] = setOf<Source>(entry.value);
  EXPECT_EQ(published, mappings);
}

// Forty FECs of LDP through one neighbour, and an event loop that takes one key a turn.
struct FecConfigSmTurns : testing::Test, World {
  FecConfigSmTurns() {
    scheduler->sliceIs(1);
    for (int i = 1; i <= 40; ++i)
      config()->localLabelBindingTable()->bindingIs(Fec("10.0.0." + std::to_string(i) + "/32"))->mplsLsIs({100});
    config()->intfIpToIdIs(routers);
    EXPECT_FALSE(fecConfig());  // the start takes turns too
    turns();
    for (FecConfig& record : sources->lfibGen(Source::ldp)->fecConfigMap()->fecConfig()) record.viaAllIntfIs(kVia);
    routers->intfIpToIdIs(kVia.nextHop, kOne);
    turns();
  }
  int turns() {
    int count = 0;
    while (scheduler->runNext()) ++count;
    return count;
  }
};

TEST_F(FecConfigSmTurns, OneWaitingWalkServesAllChangesOfInterfacesAndOfANeighbour) {
  // Counts down so that Ethernet1, the interface of kVia, comes last, when the walk is already
  // waiting. A walk for each change would take 100 times 40 turns; the limit leaves room for
  // little more than two passes over the forty FECs.
  for (int i = 100; i >= 1; --i) routingInfo->mplsRoutingDisabledIntfIs(IntfId("Ethernet" + std::to_string(i)));
  EXPECT_LT(turns(), 100);
  EXPECT_TRUE(fecConfig()->via().empty());

  routingInfo->mplsRoutingDisabledIntfDel(kVia.intf);
  turns();
  // The last step has i = 99 and sets kTwo, so the walk must read the router at its turn, not keep
  // the one it was queued with.
  for (int i = 0; i < 100; ++i) routers->intfIpToIdIs(kVia.nextHop, i % 2 ? kTwo : kOne);
  EXPECT_LT(turns(), 100);
  EXPECT_EQ(fecConfig()->viaRouterIdMapping(kVia), kTwo);
}

TEST_F(FecConfigSmTurns, TheLabelsOfANeighbourDoNotOvertakeTheNewsThatItHasGone) {
  const Fec other("10.0.0.2/32");
  for (const Fec& fec : {kFec, other}) peers->bindingTableIs(kOne)->bindingIs(fec)->mplsLsIs({200});
  peers->bindingTableIs(kTwo)->bindingIs(other)->mplsLsIs({201});

  // From here no turn runs: the walk that would tell each FEC about the missing router still waits
  // when the label goes. The notice of the label has to bring the record up to date itself.
  routers->intfIpToIdDel(kVia.nextHop);
  peers->bindingTable(kOne)->bindingDel(kFec);
  EXPECT_TRUE(fecConfig()->downstreamLsr().empty());

  // The record of the other FEC still names kOne. Were only the loss of that label taken in, no
  // mapped router would be left, though kTwo, the router by now, has sent 201.
  routers->intfIpToIdIs(kVia.nextHop, kTwo);
  peers->bindingTable(kOne)->bindingDel(other);
  EXPECT_TRUE(fecConfig(other)->downstreamLsrMappingAvail());
}

TEST_F(FecConfigSmTurns, AProtectedFecKeepsARouterThatIsNoLongerKnown) {
  fecConfig()->repairTunnelIs(
      Lumo::make<TiLfa::DedupTunnel>(Tunnel::TunnelTable::TiLfaTunnelTableEntry(), Tunnel::TunnelTable::TunnelId{1}));
  const uint32_t changeNum = fecConfig()->changeNum();
  routers->intfIpToIdDel(kVia.nextHop);
  turns();
  EXPECT_TRUE(fecConfig()->downstreamLsrHas(kOne));
  EXPECT_EQ(fecConfig()->changeNum(), changeNum);
  // A FEC on the same next hop without a repair tunnel does lose its router, so the walk has run
  // and the tunnel makes the difference.
  EXPECT_TRUE(fecConfig(Fec("10.0.0.2/32"))->downstreamLsr().empty());
}

TEST(FecConfigSm, EveryRecordFollowsFromTheInputsAfterAnyChanges) {
  Testbed::forEachSeed(10, [](std::mt19937& random) {
    World world;
    world.scheduler->sliceIs(1);
    Changes changes(world, random);
    // Declared after world and changes, and so destroyed before them, because the agitators hold
    // references to both.
    Ptr<Agitator> agitators[2];
    for (int round = 0; round < 2'500; ++round) {
      SCOPED_TRACE(round);
      const Source source = changes.below(2) ? Source::ldp : Source::bgpLuToLdp;
      switch (changes.below(100)) {
        case 0:  // its turn is now the last
          agitators[changes.below(2)] = Kiv::machine<Agitator>(world, changes);
          break;
        case 1:
          world.startMachines(source);
          break;
        case 2:
          world.switchOff(source);
          break;
        default:
          changes.change();
      }
      // Only one slice a round, so that edits fall between the slices of a walk.
      world.scheduler->runNext();
      if (changes.below(4)) continue;
      world.scheduler->runUntilIdle();
      expectRight(world);
      if (HasFailure()) return;
    }
  });
}

}  // namespace
