// All agents around this one say anything, in any order, also while it tells them something; and it stops, crashes and
// starts again. At rest it must have published what a fresh agent makes of the same inputs, and nothing that no
// hardware could use.
#include <gmock/gmock.h>
#include <malloc.h>

#include <list>

#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/protocols/SrTePolicyStatus.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "testbed/CspfService.h"
#include "testbed/Refill.h"
#include "testbed/Seeds.h"
#include "testbed/Snapshot.h"
#include "testbed/random/RandomBindings.h"
#include "testbed/random/RandomCorruption.h"
#include "testbed/random/RandomDecap.h"
#include "testbed/random/RandomIgp.h"
#include "testbed/random/RandomProducers.h"
#include "testbed/random/RandomStatic.h"

namespace {

using namespace Testbed;
using namespace Tunnel::TunnelTable;
using Mpls::FwdEqvClass, Mpls::LfibStatus, Mpls::LFib::Source;
using Zonet::AddressFamily, Zonet::IntfId, Zonet::IpGenAddr, Zonet::MplsLabel;

// Between them the seeds must meet at rest routes in all outputs and of every source, tunnels in all tables, and
// protected segments of all kinds; and a switchover must have ended.
Lines mustBeMet() {
  // The names must be spelled as count() cuts them out of the results, since it erases them from
  // this set; one that is misspelled would stay unmet to the end.
  Lines kinds{"decapLfib",     "transitLfib",   "pseudowireLfib", "evpnEthernetSegmentFilterLfib",
              "ldp tunnel",    "isisSr tunnel", "ospfSr tunnel",  "isisFlexAlgo tunnel",
              "static tunnel", "isis prefix",   "isis adjacency", "isis IPv6 adjacency",
              "ospf prefix",   "switchover"};
  // Source 0 and the two unused numbers are left out, as no route is expected of them.
  for (unsigned number = 1; number < Mpls::LFib::kSourceCount; ++number)
    if (const auto source = static_cast<Source>(number); source != Source::unused5 && source != Source::unused33)
      kinds.insert(text(source));
  return kinds;
}

// The test draws a value for each before it makes the World: random() % 4 is true three times in
// four.
constexpr std::pair<const char*, const char*> kToggles[] = {{"FibGenMountPath", "RoutingLib.json"},
                                                            {"BgpLsProducerBgpEpe", "RoutingLib.json"},
                                                            {"SrGrSSOToggle", "Tunnel.json"},
                                                            {"IgpAgnosticUloop", "IgpLib.json"},
                                                            {"ReserveServiceLabel", "Mpls.json"},
                                                            {"OspfTilfa", "rivet.json"},
                                                            {"TilfaFlexAlgoParallelLinkSupport", "rivet.json"}};

// A reader of everything that the agent writes, who may answer any notice with a change.
struct Meddler final : Kiv::StateMachine {
  // What a notice carries doesn't matter here: the callbacks just call react, which decides
  // whether to change something. They hold copies of it, because the constructor's argument may be
  // gone when they run.
  Meddler(const Router& router, const std::function<void()>& react) {
    const auto meddle = [react](auto&) { react(); };
    for (const auto& lfib : {router.transit, router.decap}) {
      watch<LfibStatus::lfibRouteAttr>(lfib, meddle);
      watch<LfibStatus::viaSetAttr>(lfib, meddle);
      watch<LfibStatus::mplsViaAttr>(lfib, meddle);
    }
    watch<IgpTunnelTable::entryAttr>(router.shared<LdpTunnelTable>("tunnel/tunnelTable/ldp"), meddle);
    watch<IgpTunnelTable::entryAttr>(router.shared<SrTunnelTableBase>("tunnel/tunnelTable/isisSr"), meddle);
    watch<IgpTunnelTable::entryAttr>(router.shared<SrTunnelTableBase>("tunnel/tunnelTable/ospfSr"), meddle);
    watch<TiLfaTunnelTable::entryAttr>(router.shared<TiLfaTunnelTable>("tunnel/tunnelTable/tiLfa"), meddle);
    watch<StaticTunnelTable::entryAttr>(router.shared<StaticTunnelTable>("tunnel/tunnelTable/static"), meddle);
    using Bindings = CommonLibMemtab::LabelBindingTable;
    const auto bindings = router.shared<Bindings>("mpls/labelBindingTables/isisV4");
    watch<Bindings::localLbtLabelAttr>(bindings, meddle);
    watch<Bindings::peerLbtLabelAttr>(bindings, meddle);
    watch<Kiv::Dir::entityPtrAttr>(router.central<Kiv::Dir>("te/cspf/client"), meddle);
    watch<Cspf::Config::pathConfigAttr>(CspfService(router).config, meddle);
    using Protected = Memtab::SegmentRouting::ProtectedSegment;
    watch<Protected::protectedPfxSegmentAttr>(Igp(router).protectedSegments, meddle);
    watch<Protected::protectedAdjSegmentAttr>(Igp(router).protectedSegments, meddle);
    const auto reports = router.shared<Mpls::LfibHwStatus>("mpls/systemLfibHwStatus");
    watch<Mpls::LfibHwStatus::unprogrammedRouteAttr>(reports, meddle);
    watch<Mpls::LfibHwStatus::viaSetAttr>(reports, meddle);
    const auto status = router.central<Mpls::Api::Status>("mpls/status");
    watch<Mpls::Api::Status::extraForwardingInfoAttr>(status, meddle);
    watch<Mpls::DownstreamMappingSourceColl::dsMappingSourceAttr>(status->dsMappingSourceColl(), meddle);
    watch<Mpls::RoutingInfo::mplsRoutingDisabledIntfAttr>(
        router.central<Mpls::RoutingInfo>("routing/mpls/routingInfo/status"), meddle);
    // This watch spans two levels, the VRF and the next hop in it, so its callback takes two
    // arguments and meddle doesn't fit.
    for (const auto& questions :
         {Resolver(router).questions, Resolver(router, Resolver::kOverRsvp).questions, FibResolver(router).questions,
          FibResolver(router, FibResolver::kMulticast).questions})
      watch<Routing::NexthopConfig::vrfAttr, Routing::NexthopVrfConfig::nexthopAttr>(
          questions, [react](auto&, auto&) { react(); });
  }
  void handleInitialized() override {}
};

// The FIB's mode holds for good, and is chosen before any player is made.
struct RouterInFecMode : Router {
  explicit RouterInFecMode(bool unified) {
    if (unified) central<L3::Config>("l3/config")->fecModeIs(L3::FecMode::unified);
  }
};

// A router with random players around the agent. The constructor fills the inputs and starts the
// agent, round() disturbs it and has judge() compare its results with those of a fresh one, and
// end() stops it. The players share the generator of the seed, so an extra draw in one place
// changes what all of them do afterwards.
class World : RouterInFecMode, Dice {
 public:
  // The bases are built first and in order, so the mode is set before the players below exist. It
  // is drawn from numbers() directly, because Dice comes after RouterInFecMode.
  World(std::mt19937& numbers, Lines& unmet) : RouterInFecMode(numbers() % 4 == 0), Dice{numbers}, unmet_(unmet) {
    host.scheduler()->sliceIs(oneIn(4) ? 1000 : 1 + below(8));
    // Comes before the first change, since the players pick their labels, FECs and next hops from
    // these lists.
    widenVocabularies();
    hardware_->nexthopGroupMplsLabelStackSizeIs(stackSize_);
    decap_.hardware.capability->mplsDmaLabelToVlanMappingRequiredIs(true);
    bindings_.ldp.runningIs(true);
    // There are at least three next hops for two peers, so one peer has several of them.
    for (const IpGenAddr& hop : bindings_.nextHops) bindings_.ldp.neighbourIs(hop, Testbed::Ldp::peer(1 + below(2)));
    for (RandomIgp* igp : {&isis_, &ospf_}) igp->mend();
    // Fills the inputs while no agent runs, so that its first start meets full tables rather than
    // a series of small changes.
    for (int i = 0; i < 300; ++i) bindings_.change(), changeFib();
    for (int i = 0; i < 100; ++i) statics_.change(), producers_.change(), changeSetting();
    config->mplsRoutingIs(true);
    begin();
  }

  // A restart hides what has gone wrong before, and so may a later change: many rounds have none, and few changes.
  void round() {
    const bool restarts = oneIn(3);
    // 0 for no meddling, else a chance of one in 4, 8, 16, 32 or 64 at each notice.
    const uint32_t meddling = oneIn(2) ? 0 : 4u << below(5);
    for (uint32_t& weight : weights_) weight = oneIn(3) ? 0 : 1 + below(4);
    // std::discrete_distribution needs a sum above 0, which the loop before doesn't give if it has
    // drawn ten zeros.
    ++weights_[below(std::size(weights_))];
    auto meddler = Kiv::machine<Meddler>(static_cast<Router&>(*this), [&] {
      // change() raises depth_, so changes nest at most three deep, and the limit of 200 in a step
      // keeps a change that brings about its own notice from going on for ever. While meddling is
      // 0, oneIn() isn't called.
      if (meddling && depth_ < 3 && meddles_ < 200 && oneIn(meddling)) ++meddles_, change();
    });
    // 2 to 256 steps, drawn by powers of two, so that short rounds are as frequent as long ones.
    for (uint32_t steps = 2u << below(8); steps; --steps) {
      meddles_ = 0;
      if (restarts && oneIn(25)) restart();
      change();
      // At most 63 turns and often none, so the next change finds work half done.
      for (uint32_t turns = below(1u << below(7)); turns; --turns) host.scheduler()->runNext();
      if (oneIn(12)) pass(oneIn(4) ? below(70) : 0.06);
      // On the way just this kind of flaw counts; atRest() looks for the others, which may pass.
      if (oneIn(16)) expectNoFlaw("UNCARRIABLE");
    }
    // Its callback refers to a local of this round, and judge() needs inputs that hold still.
    meddler = nullptr;
    judge();
  }

  // To be called after the last round. What is due now may still run, but then the scheduler must
  // be empty.
  void end() {
    stop();
    pass(0);
    EXPECT_EQ(host.scheduler()->nextDue(), Kiv::kNever) << "a task has outlived the agent";
  }

 private:
  // The length of the array in change() and of weights_. If it grows without a new function there,
  // the last one is empty, and calling it throws std::bad_function_call.
  static constexpr size_t kKinds = 10;  // of change

  // The players speak of the same prefixes and contend for the same labels, and all of them know odd ones.
  void widenVocabularies() {
    std::vector<MplsLabel> labels{0, 2, 3, MplsLabel::maxOnWire, MplsLabel::null, MplsLabel::luWithdraw, 5000, 5001};
    for (uint32_t i = 0; i < 8; ++i) labels.insert(labels.end(), {100 + i, 16000 + below(160)});
    // Draws with repeats, so a player may hold the same label twice.
    const auto some = [&](size_t count) {
      std::vector<MplsLabel> chosen;
      while (chosen.size() < count) chosen.push_back(any(labels));
      return chosen;
    };
    statics_.labels = some(4), statics_.multicastLabels = some(3);
    decap_.labels = some(4), decap_.dynamicLabels = some(3);
    producers_.labels = some(6);
    for (const MplsLabel label : some(8)) bindings_.localStacks.push_back({label});
    bindings_.localStacks.push_back(oneIn(2) ? Mpls::MplsDynamicLabelStack() : Mpls::MplsDynamicLabelStack{130, 131});
    bindings_.peerStacks.insert(bindings_.peerStacks.end(), {{any(labels)}, {any(labels), 203}, {}});

    const FwdEqvClass odd[] = {{}, FwdEqvClass("0.0.0.0/0"), FwdEqvClass("192.0.2.2/32 algorithm 128")};
    bindings_.fecs = {Topology::loopback(1, AddressFamily::ipv4), Topology::loopback(2, AddressFamily::ipv4),
                      Topology::loopback(below(5), AddressFamily::ipv4), Topology::loopback(1, AddressFamily::ipv6),
                      any(odd)};
    bindings_.nextHops = {IpGenAddr("10.0.0.1"), IpGenAddr("10.0.0.2"), IpGenAddr("2001:db8:1::3")};
    // One world in three goes on to the odd next hops, interfaces and names; a tunnel's name is
    // then empty or 300 characters long.
    if (!oneIn(3)) return;
    bindings_.nextHops.emplace_back(), statics_.hops.emplace_back();
    const IntfId intfs[] = {{}, IntfId("Management1"), IntfId("DynamicTunnel9"), IntfId("Fec81")};
    bindings_.intfs.push_back(any(intfs)), statics_.intfs.push_back(any(intfs));
    statics_.groups.emplace_back(), statics_.tunnels.emplace_back(oneIn(2) ? 0 : 300, 'x');
  }

  void change() {
    ++depth_;
    const std::function<void()> changes[kKinds] = {
        [&] { bindings_.change(); },
        [&] { bindings_.change(); },
        [&] { isis_.change(); },
        [&] { (oneIn(3) ? isis_ : ospf_).change(); },
        [&] { statics_.change(); },
        [&] { producers_.change(); },
        [&] { oneIn(2) ? decap_.changeVrfs() : decap_.changeHardware(); },
        [&] {
          // Of 40 such changes about 1 is a flood, 13 go to the FIB, 6 or 7 to the directories and
          // the rest to the settings.
          oneIn(40) ? flood() : oneIn(3) ? changeFib() : oneIn(4) ? changeDirectories() : changeSetting();
        },
        [&] { oneIn(4) ? changeGlobalSetting() : corruption_.change(); },
        [&] { flipSwitch(); }};
    changes[std::discrete_distribution<size_t>(weights_.begin(), weights_.end())(random)]();
    --depth_;
  }

  void changeFib() {
    // Takes the prefixes from the FECs of the bindings, so that a route meets the labels bound to
    // it.
    const Zonet::IpGenPrefix prefix = any(bindings_.fecs).prefix();
    oneIn(5) ? fib_.routeDel(prefix) : fib_.routeIs(prefix, {any(statics_.adjacencies)});
  }

  // More labels share a peer, a next hop or a via set than the agent handles in one go.
  void flood() {
    const uint32_t what = below(4), way = 1 + below(2);
    const IpGenAddr hop = any(statics_.hops), peer = any(bindings_.nextHops);
    const auto cli = StaticConfig(*this).cli;
    for (uint8_t n = 0; n < 40; ++n) {
      const Zonet::IpGenPrefix prefix(IpGenAddr(AddressFamily::ipv4, {203, 0, 113, n}));
      // The ranges overlap: LDP has 30000 to 30039, BGP 30020 to 30059, the configuration 30030 to
      // 30069. Label 30030 belongs to n = 30 in LDP, n = 10 in BGP and n = 0 in the configuration,
      // so after several floods all three may claim it.
      const MplsLabel ofLdp(30000 + n), ofBgp(30020 + n), configured(30030 + n);
      if (what == 0) {
        bindings_.ldp.localLabelIs(prefix, ofLdp);
        bindings_.ldp.peerLabelIs(Testbed::Ldp::peer(way), prefix, 31000 + n);
        bindings_.resolver.answerIs(prefix.ipGenAddr(), way);
        fib_.routeIs(prefix, {way});
      } else if (what == 1) {
        bindings_.bgp.lu.localLabelIs(prefix, ofBgp);
        bindings_.bgp.lu.viaSetOfIs(prefix, way);
        bindings_.bgp.peerLabelIs(peer, prefix, 32000 + n);
      } else if (what == 2) {
        StaticConfig::routeIs(cli, StaticConfig::rkm(configured, 30), {StaticConfig::pop({.nextHop = hop})});
      } else {
        // Takes back the local labels and the configured routes of all three floods, whichever of
        // them have been there.
        bindings_.ldp.localLabelDel(prefix, ofLdp);
        bindings_.bgp.lu.bindings->localLbtLabelDel({prefix, {ofBgp}});
        cli->routeDel(StaticConfig::rkm(configured, 30));
      }
    }
  }

  void changeSetting() {
    const IntfId intf = any(bindings_.intfs);
    const L3::VrfName vrf = any(RandomDecap::kVrfs);
    // The width of a range is the weight of its setting: 0 and 1 choose the first, 2 alone the
    // second.
    const uint32_t what = below(17), vrfId = below(3);
    if (what < 2) return config->mplsRoutingDisabledIntfIs(intf, oneIn(3));
    if (what < 3) return config->labelPhpModeIs({oneIn(2) ? Mpls::TtlMode::uniform : Mpls::TtlMode::pipe});
    if (what < 4) return config->srProxySegDefaultPopIs(!oneIn(4));
    if (what < 5) return config->reserveServiceLabelIs(oneIn(2));
    if (what < 6) return config->optimizeSrTunnelsIs(oneIn(2));
    if (what < 7) return config->optimizeLfibRoutesIs(oneIn(2));
    if (what < 8) return oneIn(2) ? bgpLu_.routeIs(900, {}) : bgpLu_.lfib->lfibRouteDelAll();
    if (what < 9)
      return hardware_->nexthopGroupMplsLabelStackSizeIs(static_cast<uint8_t>(oneIn(4) ? 0 : stackSize_ + below(10)));
    if (what < 11) return central<SrTePolicy::Status>("te/segmentrouting/srtepolicy/status")->enabledIs(!oneIn(4));
    // Nothing here keeps a name from getting several ids; mend() leaves it one.
    if (what < 12) return decap_.vrfs.idIs(vrf, vrfId);
    if (what < 13) return decap_.vrfs.multicastInterfaceIs(vrfId, intf);
    // 13 to 15 lead here, so the argument is true one time in three.
    if (what < 16) return any(refills_).complete(what == 13);
    oneIn(2) ? void(decap_.vrfs.ids->vrfIdToNameDel({vrfId})) : void(decap_.vrfs.interfaces->vrfIntfIdDel({vrfId}));
  }

  // What makes whole groups of machines come and go. Mostly it is back on at once.
  void flipSwitch() {
    const Igp& igp = (oneIn(3) ? ospf_ : isis_).igp;
    // Read before the switch goes off, as this is what switching on puts back.
    const Mpls::RouterId self = igp.status->igpRtrId();
    const std::function<void(bool)> switches[] = {
        [&](bool on) { config->mplsRoutingIs(on); },
        [&](bool on) { config->srProxySegDefaultPopIs(on); },
        [&](bool on) { bindings_.ldp.runningIs(on); },
        [&](bool on) { bindings_.bgp.hasPeersIs(on); },
        [&](bool on) { FibResolver(*this).servesIs(on); },
        [&](bool on) { igp.status->igpRtrIdIs(on ? self : Mpls::RouterId()); },
        [&](bool on) { igp.status->v4FrrEnabledIs(on); },
        [&](bool on) { igp.status->v6FrrEnabledIs(on); }};
    const auto& flip = any(switches);
    // Off and on again has a chance of 21 in 32, off and left so 3, on alone 7, and no change 1.
    if (!oneIn(4)) flip(false);
    if (!oneIn(8)) flip(true);
  }

  // What the agent only passes on, as far as the hardware can do it.
  void changeGlobalSetting() {
    const auto mode = [this] { return oneIn(2) ? Mpls::TtlMode::uniform : Mpls::TtlMode::pipe; };
    Mpls::Hardware::Capability& capability = *decap_.hardware.capability;
    const uint32_t what = below(8);
    if (what < 1) return config->mplsLookupFallbackIpIs(oneIn(2));
    if (what < 2) return config->mplsLookupLabelCountIs(below(4));
    // The configuration above and the hardware here both draw from 0 to 3, so more may be asked
    // for than the hardware can do.
    if (what < 3) return capability.mplsLookupLabelMaxCountIs(below(4));
    if (what < 4) return config->entropyLabelPopIs(oneIn(2));
    if (what < 5) return capability.mplsEntropyLabelSupportedIs(oneIn(2));
    if (what < 6) return config->labelTerminationModeIs({mode(), mode()});
    if (what < 7) return capability.mplsTerminationModesMayDifferIs(oneIn(2));
    config->labelEncapsulationModeIs({mode(), mode(), below(2), below(2), below(2)});
  }

  // A name without an entity, or with one of a wrong type.
  void changeDirectories() {
    const std::pair<Ptr<Kiv::Dir>, const char*> places[] = {{decap_.vrfs.producers, "bgp"},
                                                            {bindings_.bgp.vrfs, L3::DEFAULT_NS},
                                                            {central<Kiv::Dir>("mpls/config/labelRequest"), "x"},
                                                            {StaticConfig(*this).controllers, ""}};
    const auto& [dir, name] = any(places);
    dir->entityPtrIs(name, oneIn(2) ? nullptr : Lumo::make<Kiv::Dir>(name));
  }

  // What the hardware can do is said before the agent starts.
  void begin() {
    hardware_->lfibOptimizationSupportedIs(oneIn(2));
    hardware_->tunnelFecIdConversionIs(oneIn(2));
    start();
  }

  void restart() {
    if (oneIn(2)) return switchover();
    oneIn(3) ? stop() : crash();
    // Up to 19 changes come while no agent runs, so the next one can learn of them from its inputs
    // alone, not by notices.
    for (uint32_t changes = below(20); changes; --changes) change();
    begin();
  }

  // Some writers refill their tables, and say so late or never.
  void switchover() {
    host.switchover();
    // A refill begun here is completed by changeSetting() or judge(), or not at all if judge() so
    // draws.
    for (const Refill& refill : refills_)
      if (oneIn(2)) refill.begin();
    if (oneIn(3)) bindings_.ldp.bindings->localLbtLabelDelAll();
    if (oneIn(3)) isis_.igp.tables->prefixSegmentDelAll();
  }

  // Lets the time pass, but not for ever.
  void pass(Kiv::Seconds time) {
    Zok::TaskScheduler& loop = *host.scheduler();
    const Kiv::Seconds end = loop.currentTime() + time;
    // Counts over the whole pass. Beyond the limit ASSERT_LT leaves just this function; its
    // callers go on, and HasFailure() then ends the loop over the rounds.
    size_t turns = 0;
    // Goes from one due time to the next instead of jumping to the end, so that delays run out in
    // order. With a task due in 2 seconds, pass(3) stops at 2, runs it and what it brings about,
    // and then goes to 3. The body runs at least once, so pass(0) does what is due now.
    do {
      loop.currentTimeIs(std::min(loop.nextDue(), end));
      while (loop.runNext()) ASSERT_LT(++turns, 200'000u) << "the agent never comes to rest";
    } while (loop.currentTime() < end);
  }

  // Takes back inputs whose outcome depends on the order in which they came, since judge()
  // compares with an agent that finds them complete at its start.
  void mend() {
    corruption_.mend();
    if (!oneIn(8)) config->mplsRoutingIs(true);
    // A size above the first that the agent has heard doesn't count.
    hardware_->nexthopGroupMplsLabelStackSizeIs(stackSize_);
    for (const auto& route : fib_.routes->route())
      if (route.fecId.af() != AddressFamily::ipv4) fib_.routeIs(route.prefix, {1});
    // Of several ids with the same VRF name the first one met stays; for the others insert() finds
    // the name taken.
    std::set<L3::VrfName> numbered;
    for (const auto& vrf : decap_.vrfs.ids->vrfIdToName())
      if (!numbered.insert(vrf.vrfName).second) decap_.vrfs.ids->vrfIdToNameDel(vrf.key());
    bindings_.mend();
    bindings_.endConflicts();
    statics_.mend();
    producers_.mend();
    isis_.mend();
    ospf_.mend();
    // Of several FECs that the FIB or BGP leads elsewhere under one label, the first to claim it keeps it.
    for (const RandomIgp* igp : {&isis_, &ospf_})
      for (const Zonet::IpGenPrefix& prefix : igp->rivalsForExplicitNull()) {
        // Both ways must go, or the rival could still claim the label through the other.
        fib_.routeDel(prefix);
        bindings_.bgp.lu.prefixes->prefixViaSetIndexDel(prefix);
      }
  }

  // Some sources follow these settings but don't start with them, so both agents see them go off.
  void optimizationsAre(bool on) {
    config->optimizeSrTunnelsIs(on);
    config->optimizeLfibRoutesIs(on);
    bgpLu_.lfib->lfibRouteDelAll();
  }

  // A flaw fails the test if its text contains ofKind, so round() can look for one kind while the
  // agent is still at work.
  void expectNoFlaw(const char* ofKind = "") const {
    for (const std::string& flaw : flaws(*this)) EXPECT_THAT(flaw, Not(testing::HasSubstr(ofKind)));
  }

  // CSPF and the hardware have answered, and every delay has run out.
  std::multiset<std::string> atRest() {
    // The order matters: the delays run out, CSPF answers what was asked, 3 seconds let the agent
    // act on that, and the hardware reports on the result. The agent reacts to a report in the
    // next turn, and to the last one in the pass(70) below. Together this takes 560 seconds.
    for (const Kiv::Seconds time : {1, 410, 70}) {
      pass(time);
      isis_.answer(), ospf_.answer();
      pass(3);
      decap_.hardware.report();
    }
    pass(70);
    expectNoFlaw();
    auto lines = snapshot(*this);
    // A FEC that has come to end here keeps the next hops that it had.
    for (const RandomIgp* igp : {&isis_, &ospf_})
      for (const auto& route : igp->igp.tables->srRoute()) {
        // Which next hops are left depends on the past, so a fresh agent can't be expected to have
        // these lines.
        const std::string mapping = text("downstream label for ", route.prefix);
        if (route.popAndLookup) std::erase_if(lines, [&](auto& line) { return line.find(mapping) != line.npos; });
      }
    driver_.replay(*this);
    // Where the value depends on which via changed last, the line leaves it out, so both agents
    // must still map the same labels.
    for (const auto& [label, mapping] : driver_.labels)
      lines.insert(text("the driver maps ", label, hasOneMapping(label) ? text(" to ", mapping) : ""));
    for (const auto& [key, vlan] : driver_.vlans)
      lines.insert(text("the driver maps ", key.first, " with tag ", key.second,
                        hasOneMapping(key.first) ? text(" to ", vlan) : ""));
    return lines;
  }
  // Of several the driver has the one that changed last. The explicit nulls have one without any route.
  bool hasOneMapping(MplsLabel label) const {
    // A single via gives 1, so its mapping is compared; a via with a backup gives 2, so it isn't.
    // An explicit null counts its own mapping too: 2 with a single via, 1 without a route.
    const auto viaSet = decap->viaSet(decap->lfibRoute({label}).viaSetKey);
    const bool isNull = label == MplsLabel::ipv4ExplicitNull || label == MplsLabel::ipv6ExplicitNull;
    return viaSet.viaKeys() + viaSet.backupViaKeys() + isNull <= 1;
  }

  // Brings the agent to rest on mended inputs, then stops it, clears away its results, starts
  // another on the same inputs and compares the two. Both must see the optimizations in the same
  // order, on for a second and then as drawn, or they would differ for that reason alone.
  void judge() {
    const bool optimized = !oneIn(6);
    mend();
    optimizationsAre(true);
    pass(1);
    optimizationsAre(optimized);
    // One time in four the refills stay as they are, and the agent must come to rest without them.
    // The end of a switchover isn't demanded then.
    const bool refilled = !oneIn(4);
    for (const Refill& refill : refills_)
      if (refilled) refill.complete();
    const auto found = atRest();
    if (const Lines complete = stages(*this); refilled && !complete.empty()) {
      EXPECT_EQ(complete.size(), 3u) << "the switchover doesn't end";
      unmet_.erase("switchover");
    }
    count(found);

    stop();
    forgetAgent(*this);
    decap_.hardware.report();
    // What the driver was told up to the stop is replayed before driver_ is emptied, so it doesn't
    // count for the fresh agent.
    driver_.replay(*this);
    driver_ = {};
    optimizationsAre(true);
    start();
    pass(1);
    optimizationsAre(optimized);
    const auto fresh = atRest();

    std::string differences;
    for (const auto& [one, other, sign] : {std::tuple{&found, &fresh, "\n+ "}, {&fresh, &found, "\n- "}}) {
      std::vector<std::string> lines;
      // Multisets are sorted, as set_difference requires, and repeats count: a line found twice
      // but once in the fresh results is reported once.
      std::ranges::set_difference(*one, *other, back_inserter(lines));
      for (const std::string& line : lines) differences += sign + line;
    }
    EXPECT_TRUE(differences.empty()) << "it has more (+) or less (-) than a fresh agent:" << differences;
  }

  void count(const std::multiset<std::string>& lines) {
    Lines kinds;
    for (const auto& lfib : {decap, transit, pseudowire, segmentFilter})
      for (const auto& route : lfib->lfibRoute()) kinds.insert({text(route.source), lfib->name()});
    // " tunnel" has 7 characters, so a line that begins with "ldp tunnel " gives "ldp tunnel". In
    // a line without the word, npos + 7 wraps round to 6.
    for (const std::string& line : lines) kinds.insert(line.substr(0, line.find(" tunnel ") + 7));
    for (const std::string& line : protectedSegments(*this)) kinds.insert(line.substr(0, line.find(" segment")));
    for (const std::string& kind : kinds) unmet_.erase(kind);
  }

  // Shared by the worlds of all seeds, so different seeds may meet different kinds.
  Lines& unmet_;
  RandomBindings bindings_{*this, random};
  RandomIgp isis_{*this, random, Mpls::Protocol::isis, RandomIgp::kAdjacencies};
  RandomIgp ospf_{*this, random, Mpls::Protocol::ospf, 2 * RandomIgp::kAdjacencies};
  RandomStatic statics_{*this, random};
  RandomDecap decap_{*this, random};
  RandomProducers producers_{*this, random};
  RandomCorruption corruption_{*this, random};
  const Fib fib_{*this};
  const LfibProducer bgpLu_{*this, "bgpLu", Source::bgpLu};
  const Ptr<Routing::Hardware::Status> hardware_ = central<Routing::Hardware::Status>("routing/hardware/status");
  const uint8_t stackSize_ = static_cast<uint8_t>(1 + below(4));  // the least that the hardware ever says
  // Made from tables of bindings_, isis_ and fib_, so it must be declared after them.
  const Refill refills_[5] = {Refill(*bindings_.ldp.bindings), Refill(*isis_.igp.tables), Refill(*lfibOf("bgpL3Vpn")),
                              Refill(*fib_.routes), Refill(fib_.tableOf(Fib::FecId{1}))};
  Driver driver_;
  std::array<uint32_t, kKinds> weights_{};  // of the kinds of change, in this round
  uint32_t depth_ = 0, meddles_ = 0;
};

TEST(RoadRandomTest, LeadsWhereAFreshAgentGets) {
  Lines unmet = mustBeMet();
  size_t seeds = 0, heap = 0;
  forEachSeed(120, [&](std::mt19937& random) {
    // At least 30 seeds run. With the usual seeds the rest are skipped as soon as nothing is
    // unmet; otherwise it goes on to 120.
    if (++seeds > 30 && unmet.empty() && usualSeeds()) return;
    {
      const Lumo::ReportedLines conflicts;
      // Declared before the World and so destroyed after it: the toggles hold their values as long
      // as the agent may read them. A list builds them in place and doesn't move them.
      std::list<Kiv::ToggleHeld> toggles;
      for (const auto& [name, file] : kToggles) toggles.emplace_back(name, file, random() % 4);
      World world(random, unmet);
      for (int round = 0; round < 6 && !HasFailure(); ++round) {
        SCOPED_TRACE(text("round ", round));
        world.round();
      }
      world.end();
    }
    // Names and types are kept once for the life of the process, and the allocator keeps a few blocks ready.
    if (seeds == 1) heap = mallinfo2().uordblks;
    // The mark is taken when the first World is gone, and later seeds are measured against it, not
    // against the seed before. A small leak thus adds up over the seeds until it passes 300,000
    // bytes.
    EXPECT_LT(mallinfo2().uordblks, heap + 300'000) << "memory leaks";
  });
  // Coverage is asked of the usual seeds alone, and not after a failure, which cuts the rounds
  // short.
  if (usualSeeds() && !HasFailure()) {
    EXPECT_EQ(unmet, Lines());
  }
}

}  // namespace
