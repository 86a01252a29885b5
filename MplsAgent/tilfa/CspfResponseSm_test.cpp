/*
 * Checks the label stacks, the chosen repairs and the notices that come out of CspfResponseSm when
 * its input tables change. Repairs holds a small network with helpers that write inputs and read
 * results, where the readers first run the scheduler until it is idle. Some tests fill the tables
 * before the machine starts and others afterwards, so both the first pass and the later notices
 * are covered. The random test compares a machine that has lived through many changes with one
 * started afresh on the same tables.
 */
#include "MplsAgent/tilfa/CspfResponseSm.h"

#include <gmock/gmock.h>

#include <map>

#include "platform/kiv/system/Toggle.h"
#include "platform/trace/TextCapture.h"
#include "testbed/Seeds.h"
#include "testbed/Text.h"
#include "testbed/random/Dice.h"

namespace MplsAgent::TiLfa {
namespace {

using Cspf::Lfa::kNoPqIdx;
using Cspf::Lfa::PqIdx;
using Cspf::Lfa::PqInfo;
using Kiv::Ptr;
using Lumo::make;
using Memtab::SegmentRouting::AdjacencySegment;
using Memtab::SegmentRouting::PrefixSegmentInfo;
using Mpls::SegmentRouting::AdjacencySegmentKey;
using Mpls::SegmentRouting::PrefixAlgoKey;
using Mpls::SegmentRouting::SegmentIdentifier;
using Mode = Mpls::SegmentRouting::FrrProtectionMode;
using Zonet::AddressFamily;

// Instance 9 is also the one in router(), and level 2 the one that adjacency() gives its segments.
// The microloop test uses level 1 to miss this topology.
constexpr Cspf::TopoId kTopology{Cspf::IgpSource::isis, 9, 2};
// A global segment is one without the local flag.
constexpr uint8_t kFlex = 128, kGlobal = 0, kLocal = AdjacencySegment::kLocal;

// The number fills just the last byte, so it has to stay below 256.
Routing::Isis::SystemId systemId(int n) { return {{0, 0, 0, 0, 0, static_cast<uint8_t>(n)}}; }
Mpls::RouterId router(int n) { return Mpls::RouterId::isis(systemId(n), 9); }
Cspf::IgpRouterId vertex(int n) { return Cspf::IgpRouterId::of(systemId(n)); }
Zonet::IpGenPrefix loopback(int n) { return Zonet::IpGenPrefix("192.0.2." + std::to_string(n) + "/32"); }
Mpls::FibVia via(int n) {
  return {Zonet::IpGenAddr("198.51.100." + std::to_string(n)), Zonet::IntfId("Ethernet" + std::to_string(n))};
}
// Parallel links between the same two routers differ in the id alone.
Cspf::LinkKey link(int from, int to, uint32_t id = 1) {
  return {vertex(from), Cspf::LinkKey::kPointToPoint, vertex(to), id};
}
// The second field tells a label value from an index, which becomes a label only through the block
// of the router that reads it.
SegmentIdentifier value(uint32_t label) { return {label, true}; }
SegmentIdentifier index(uint32_t number) { return {number, false}; }

// Over the neighbour R4.
PqInfo result(PqIdx pqIdx, const std::vector<int>& path) {
  // A path of three nodes such as {5, 6, 7} gets the two links 5-6 and 6-7. One node gets no link,
  // and an empty path gets neither.
  PqInfo info{pqIdx, via(4).nextHop, via(4).intf, kTopology};
  for (size_t i = 0; i < path.size(); ++i) {
    info.path.push_back(vertex(path[i]));
    if (i) info.link.push_back(link(path[i - 1], path[i]));
  }
  return info;
}

// IS-IS and IPv4. Rn has the SRGB from n * 10000 and a node segment with the index n, in the flexible algorithm n +
// 100. R4 is the neighbour on all repair paths.
struct Repairs {
  Repairs() {
    corestore->nhIpTableIs(neighbours);
    neighbours->fibViaToIdIs(via(4), router(4));
    igp->plbtIs(AddressFamily::ipv4, peers);
    hardware->nexthopGroupMplsLabelStackSizeIs(6);
    // The labels that R4 binds agree with its block: node segment 5 has 40000 + 5 = 40005, and
    // 40000 + 105 = 40105 in the flexible algorithm. They are still bindings of their own, so a
    // test can change one without touching the block.
    for (int n = 2; n < 20; ++n) {
      sr->globalBlockIs({router(n), {n * 10000u, 1000}});
      sr->prefixSegmentIs({loopback(n), {index(n), PrefixSegmentInfo::kNode, router(n)}});
      sr->prefixSegmentWithAlgoIs({{loopback(n), kFlex}, {index(100 + n), PrefixSegmentInfo::kNode, router(n)}});
      bind(4, {loopback(n)}, 40000 + n);
      bind(4, {loopback(n), kFlex}, 40100 + n);
    }
  }

  // The inputs are the shared members, but every call makes new output tables. A second machine
  // can therefore work from the same inputs without disturbing the results of the first.
  CspfResponseInputs inputs() const {
    return {.scheduler = scheduler,
            .af = AddressFamily::ipv4,
            .mplsConfig = config,
            .srMemtabStatus = sr,
            .srCorestoreStatus = corestore,
            .srProtectedSegment = make<Memtab::SegmentRouting::ProtectedSegment>(),
            .srIgpCtx = igp,
            .cspfStatus = cspf,
            .fecConfigMap = make<FecConfigMap>(),
            .fecIdInfoTable = fecIds,
            .prefixAlgoKeyPathKeyMapper = prefixes,
            .pqStatus = make<PqStatus>(),
            .adjSegmentKeyPathKeyMapper = adjacencies,
            .adjSegmentKeyRepairViaMap = make<AdjSegmentKeyRepairViaMap>(),
            .routerToNodeSegmentMapPerAlgo = make<RouterToNodeSegmentMapPerAlgo>(),
            .mvConfigMemtabTable = mvConfigs,
            .plbtRequests = make<PeerBindingTableRequests>(),
            .routingHwStatus = hardware};
  }
  // The new machine is made before an old one in sm is released. A test that wants a restart sets
  // sm to null first.
  void start() { sm = Kiv::machine<CspfResponseSm>(out); }

  void bind(int peer, const PrefixAlgoKey& key, uint32_t label) {
    const auto binding = peers->bindingTableIs(router(peer))->bindingIs(buildFec(key));
    // The old label goes first, so that the binding has just the new one.
    binding->mplsLsDelAll();
    binding->mplsLsIs({label});
  }
  void adjacency(int from, int to, SegmentIdentifier sid, uint8_t flags, const std::vector<uint32_t>& links = {1},
                 uint32_t metric = 10) {
    AdjacencySegment segment{{sid, router(from)}, flags};
    // With links {1, 2} the segment covers two parallel links to the same neighbour.
    for (const uint32_t id : links) segment.nbr.push_back({link(from, to, id), router(to), metric, 2});
    sr->v4AdjSegmentIs(segment);
  }

  Ptr<const TiLfaDedupPathKey> request(int destination, Mode mode, uint8_t algo) {
    // The SRLG flag only serves to make the requests of the two modes differ. With equal content,
    // dedup() would give both modes the same request, and they couldn't be answered apart.
    return requests->dedup({vertex(destination), {.excludeSrlg = mode == Mode::node, .algo = algo}});
  }
  Ptr<const TiLfaDedupPathKey> protect(const PrefixAlgoKey& key, Mode mode = Mode::link, int destination = 3) {
    // The repair of a prefix is read from its FEC config, so chosen() and changeNum() need a key
    // that has been through here.
    out.fecConfigMap->fecConfigIs(buildFec(key));
    prefixes->addPathConfigInfo(key, mode, request(destination, mode, key.algorithm));
    return prefixes->request(key, mode);
  }
  Ptr<const TiLfaDedupPathKey> protect(const AdjacencySegmentKey& key, Mode mode = Mode::link) {
    // Destination and algorithm are those of kPrefix by default, so an adjacency and kPrefix share
    // a request when the mode is the same.
    adjacencies->addPathConfigInfo(key, mode, request(3, mode, 0));
    return adjacencies->request(key, mode);
  }
  void answer(const Ptr<const TiLfaDedupPathKey>& asked, PqIdx pqIdx, int lag = 0) {
    // A lag of 1 makes the answer belong to an earlier request, so it is out of date.
    cspf->pathStatusIs({asked->pathKey(), pqIdx, asked->refreshReqSeq() - lag});
  }

  // All that follows first lets the loop run.
  static std::string labelsOf(const CspfResponseInputs& tables, PqIdx pqIdx, uint8_t algo) {
    tables.scheduler->runUntilIdle();
    return Testbed::text(tables.pqStatus->repairVia({pqIdx, algo}).labelStack);
  }
  std::string labels(PqIdx pqIdx, uint8_t algo = 0) const { return labelsOf(out, pqIdx, algo); }
  Ptr<FecConfig> fecConfig(const PrefixAlgoKey& key) const {
    scheduler->runUntilIdle();
    return out.fecConfigMap->fecConfig(buildFec(key));
  }
  PqIdx chosen(const PrefixAlgoKey& key) const {
    const PqIdx pqIdx = fecConfig(key)->repairPathIdx();
    // The set of protected segments has to agree with the choice at each reading, not just in
    // tests about that set.
    EXPECT_EQ(out.srProtectedSegment->protectedPfxSegmentHas(key), pqIdx != kNoPqIdx);
    return pqIdx;
  }
  PqIdx chosen(const AdjacencySegmentKey& key) const {
    scheduler->runUntilIdle();
    const auto status = out.adjSegmentKeyRepairViaMap->repairIdx(key);
    // An adjacency without an entry counts as one without a repair.
    const PqIdx pqIdx = status ? status->pqIdx() : kNoPqIdx;
    EXPECT_EQ(out.srProtectedSegment->protectedAdjSegmentHas(key), pqIdx != kNoPqIdx);
    return pqIdx;
  }
  uint32_t changeNum(const PrefixAlgoKey& key) const { return fecConfig(key)->changeNum(); }
  uint32_t changeNum(const AdjacencySegmentKey& key) const {
    scheduler->runUntilIdle();
    return out.adjSegmentKeyRepairViaMap->repairIdx(key)->changeNum();
  }

  const Ptr<Zok::TaskScheduler> scheduler = make<Zok::TaskScheduler>();
  const Ptr<Mpls::Config> config = make<Mpls::Config>();
  const Ptr<Routing::Hardware::Status> hardware = make<Routing::Hardware::Status>();
  const Ptr<Memtab::SegmentRouting::Status> sr = make<Memtab::SegmentRouting::Status>();
  const Ptr<Mpls::SegmentRouting::Status> corestore = make<Mpls::SegmentRouting::Status>();
  const Ptr<Mpls::IntfIpToRouterIdMappingTable> neighbours = make<Mpls::IntfIpToRouterIdMappingTable>();
  const Ptr<SrIgpContext> igp = make<SrIgpContext>(*srIgpMplsSource("isis"), corestore);
  const Ptr<Mpls::LabelBindingTableColl> peers = make<Mpls::LabelBindingTableColl>();
  const Ptr<FecIdInfoTable> fecIds = make<FecIdInfoTable>();
  const Ptr<MvConfigMemtabTable> mvConfigs = make<MvConfigMemtabTable>();
  const Ptr<Cspf::Status> cspf = make<Cspf::Status>();
  // The floor of 4 keeps sequence numbers high enough for an answer that lags by 1.
  const Ptr<TiLfaDedupPathKeyTable> requests = make<TiLfaDedupPathKeyTable>(make<Cspf::Config>(), cspf, 4);
  const Ptr<PrefixAlgoKeyPathKeyMapper> prefixes = make<PrefixAlgoKeyPathKeyMapper>();
  const Ptr<AdjSegmentKeyPathKeyMapper> adjacencies = make<AdjSegmentKeyPathKeyMapper>();
  // Has to come after the tables, because inputs() copies their pointers. The machine is declared
  // after it and so ends before the tables are released.
  const CspfResponseInputs out = inputs();
  Ptr<CspfResponseSm> sm;
};

// The same prefix in algorithm 0 and in the flexible one, so that one result can be checked under
// both.
const PrefixAlgoKey kPrefix{loopback(3)}, kFlexPrefix{loopback(3), kFlex};
const AdjacencySegmentKey kAdjacency{value(1012)};

class CspfResponseTest : public testing::Test, public Repairs {
 protected:
  // The machine starts before there are any answers, so what a test writes reaches it as changes.
  CspfResponseTest() { start(); }
};

TEST(RepairLabelStackTest, Cases) {
  using R = Repairs;
  // The two texts are the label stacks for algorithm 0 and for the flexible one, with the label
  // that leads to P first. A path that needs none to reach P starts with its first link, and
  // "none" means that there must be no repair.
  const struct {
    const char* name;
    std::vector<int> path;
    void (*setUp)(R&, PqInfo&);
    const char *plain, *flex;
  } cases[] = {
      {"the neighbour is P and Q", {4}, [](R&, PqInfo&) {}, "3", "3"},
      {"P is Q", {5}, [](R&, PqInfo&) {}, "40005", "40105"},
      {"the lowest node segment of P counts",
       {5},
       [](R& r, PqInfo&) {
         // R5 now has two node segments in algorithm 0, and loopback 1 with the label 40001 goes
         // before loopback 5 with 40005. The flexible algorithm gets no second segment and stays
         // at 40105.
         r.sr->prefixSegmentIs({loopback(1), {index(1), PrefixSegmentInfo::kNode, router(5)}});
         r.bind(4, {loopback(1)}, 40001);
       },
       "40001",
       "40105"},
      {"an anycast prefix leads to no certain router",
       {5},
       [](R& r, PqInfo&) {
         // Only the segment in algorithm 0 is replaced. R5 keeps its node segment in the flexible
         // algorithm, so one result has labels there and none here.
         r.sr->prefixSegmentIs({loopback(5), {index(5), 0x14, router(5)}});
       },
       "none",
       "40105"},
      {"the neighbour is P", {4, 5}, [](R& r, PqInfo&) { r.adjacency(4, 5, value(45), kLocal); }, "45", "45"},
      {"a later index is one of the router that reads it",
       {5, 6, 7},
       [](R& r, PqInfo&) { r.adjacency(5, 6, value(56), kLocal), r.adjacency(6, 7, index(67), kGlobal); },
       "40005/56/60067",
       "40105/56/60067"},
      {"a global segment goes before a cheaper label value, and leads to P by itself in algorithm 0",
       {5, 6},
       [](R& r, PqInfo&) { r.adjacency(5, 6, value(56), kLocal), r.adjacency(5, 6, index(560), kGlobal, {1}, 100); },
       "40560",
       "40105/50560"},
      {"an index beyond the block is passed over",
       {5, 6},
       [](R& r, PqInfo&) { r.adjacency(5, 6, value(56), kLocal), r.adjacency(5, 6, index(1000), kGlobal); },
       "40005/56",
       "40105/56"},
      {"only a flexible algorithm keeps to the link, and takes no segment that may leave it",
       {5, 6},
       [](R& r, PqInfo&) {
         // The path uses link 1. Algorithm 0 takes the cheapest segment to R6, 562 with the metric
         // 1, though it goes over link 2. The flexible algorithm passes over 562 and also 5612,
         // which may use either link, and takes 561 with the metric 3.
         r.adjacency(5, 6, value(562), kLocal, {2}, 1);
         r.adjacency(5, 6, value(5612), kLocal, {1, 2}, 2);
         r.adjacency(5, 6, value(561), kLocal, {1}, 3);
       },
       "40005/562",
       "40105/561"},
      {"a link over a LAN",
       {5, 6},
       [](R& r, PqInfo& info) {
         // The segment's link key ends at vertex 19 and the result's at R6, so the two keys aren't
         // equal. The segment has to be found all the same.
         const Cspf::LinkKey lan{vertex(5), Cspf::LinkKey::kLan, vertex(19), 1, vertex(19), 2};
         r.sr->v4AdjSegmentIs({{value(56), router(5)}, kLocal, {{lan, router(6), 10, 2}}});
         (info.link[0] = lan).lastRouterId = vertex(6);
       },
       "40005/56",
       "40105/56"},
      {"a segment to two routers",
       {5, 6},
       [](R& r, PqInfo&) {
         // Label 56 may lead to R7 instead of R6, so it can't be used for a path through R6.
         r.sr->v4AdjSegmentIs(
             {{value(56), router(5)}, kLocal, {{link(5, 6), router(6), 1, 2}, {link(5, 7), router(7), 1, 2}}});
       },
       "none",
       "none"},
      {"a segment of the other family",
       {5, 6},
       [](R& r, PqInfo&) {
         // The machine under test is for IPv4, so a segment in the IPv6 table must not count.
         r.sr->v6AdjSegmentIs({{value(56), router(5)}, kLocal, {{link(5, 6), router(6), 1, 2}}});
       },
       "none",
       "none"},
      {"no path", {}, [](R&, PqInfo&) {}, "none", "none"},
      {"an unknown next hop", {4}, [](R&, PqInfo& info) { info.nextHop = via(9).nextHop; }, "none", "none"},
      {"a prefix on the path",
       {5},
       [](R&, PqInfo& info) { info.path[0].type = Cspf::VertexType::prefix; },
       "none",
       "none"},
      {"a missing link",
       {5, 6},
       [](R& r, PqInfo& info) { r.adjacency(5, 6, value(56), kLocal), info.link = {}; },
       "none",
       "none"},
      {"a link to another router",
       {5, 6},
       [](R& r, PqInfo& info) { r.adjacency(5, 6, value(56), kLocal), info.link[0] = link(5, 7); },
       "none",
       "none"},
      {"fourteen labels are not cut to thirteen",
       {5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18},
       [](R& r, PqInfo&) {
         // The path needs one label to R5 and thirteen for the links from 5-6 to 17-18. A depth of
         // 20 would hold these fourteen, so the hardware's depth isn't what rules them out.
         r.hardware->nexthopGroupMplsLabelStackSizeIs(20);
         for (int n = 5; n < 18; ++n) r.adjacency(n, n + 1, value(100 + n), kLocal);
       },
       "none",
       "none"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.name);
    // Each case has a network of its own, because the set-up changes tables as well as the result.
    Repairs r;
    PqInfo info = result(11, each.path);
    each.setUp(r, info);
    r.cspf->pqInfoIs(info);
    r.answer(r.protect(kPrefix), 11);
    r.answer(r.protect(kFlexPrefix), 11);
    // The machine starts when the data is complete, so these cases go through its first pass.
    r.start();
    EXPECT_EQ(r.labels(11), each.plain);
    EXPECT_EQ(r.labels(11, kFlex), each.flex);
    // A result without labels must not be chosen, even though its answer is current.
    EXPECT_EQ(r.chosen(kPrefix) == 11, r.labels(11) != "none");
    EXPECT_EQ(r.chosen(kFlexPrefix) == 11, r.labels(11, kFlex) != "none");
  }
}

TEST_F(CspfResponseTest, StacksFitTheSmallestDepthLessTheServiceLabel) {
  // With one label to R5 and one for each link, result 6 needs 1 + 5 = 6 labels and result 7 needs
  // 1 + 6 = 7. At the depth of 6, the node request's answer is too long, and the shorter one for
  // the link is taken.
  for (int n = 5; n < 11; ++n) adjacency(n, n + 1, value(100 + n), kLocal);
  cspf->pqInfoIs(result(6, {5, 6, 7, 8, 9, 10}));
  cspf->pqInfoIs(result(7, {5, 6, 7, 8, 9, 10, 11}));
  answer(protect(kPrefix, Mode::node), 7);
  answer(protect(kPrefix, Mode::link), 6);
  EXPECT_EQ(chosen(kPrefix), 6);

  // The service label leaves room for 5, which is too little for either result.
  config->reserveServiceLabelIs(true);
  EXPECT_EQ(chosen(kPrefix), kNoPqIdx);
  config->reserveServiceLabelIs(false);
  // At a depth of 5 the six labels don't fit. A depth of 0 doesn't rule out all labels, as result
  // 6 is expected there.
  for (const auto& [depth, expected] : {std::pair<uint8_t, PqIdx>{5, kNoPqIdx}, {13, kNoPqIdx}, {9, 6}, {0, 6}}) {
    hardware->nexthopGroupMplsLabelStackSizeIs(depth);
    EXPECT_EQ(chosen(kPrefix), expected) << int{depth};
  }

  // Without the toggle the reservation has no effect, so the choice has to be the same as before
  // it.
  const Kiv::ToggleHeld off("ReserveServiceLabel", "Mpls.json", false);
  config->reserveServiceLabelIs(true);
  EXPECT_EQ(chosen(kPrefix), 6);
}

// Both kinds of segment keep to the same rules.
template <class Key>
class RepairSelectionTest : public CspfResponseTest {
 protected:
  RepairSelectionTest() {
    if constexpr (std::is_same_v<Key, PrefixAlgoKey>)
      key = kPrefix;
    else
      key = kAdjacency;
    // In results 5 and 6 the node R5 or R6 is P and Q at once, so each gives a stack of one label,
    // 40005 or 40006.
    cspf->pqInfoIs(result(5, {5}));
    cspf->pqInfoIs(result(6, {6}));

    // Its own way is over Ethernet2.
    const Memtab::Fib::FecId fecId{41};
    // The route and the adjacency name the same FEC, so both kinds of segment go out over
    // Ethernet2, while the repairs go over Ethernet4. The microloop test needs this interface.
    sr->srRouteIs({.prefix = kPrefix.prefix, .fecId = fecId, .routeType = Routing::Fib::RouteType::isisLevel2});
    const auto segment = corestore->adjacencySegmentIs(kAdjacency);
    segment->rtridIs(router(1)), segment->levelIs(2), segment->fecIdIs(fecId);
    fecIds->fecIdInfoIs(fecId)->viaIs({via(2)});
  }
  Key key;
};
using SegmentKeys = testing::Types<PrefixAlgoKey, AdjacencySegmentKey>;
TYPED_TEST_SUITE(RepairSelectionTest, SegmentKeys);

TYPED_TEST(RepairSelectionTest, TakesTheFirstCurrentAnswerThatHasLabels) {
  auto& segment = this->key;
  // The answer for the node goes before the one for the link, whichever comes first. The steps
  // below take it away in different ways and expect the link's answer to step in.
  const auto aroundLink = this->protect(segment, Mode::link), aroundNode = this->protect(segment, Mode::node);
  EXPECT_EQ(this->chosen(segment), kNoPqIdx);
  this->answer(aroundLink, 6);
  // This answer is one sequence number behind, so it doesn't count yet.
  this->answer(aroundNode, 5, 1);
  EXPECT_EQ(this->chosen(segment), 6);
  this->answer(aroundNode, 5);  // only the sequence number changes
  EXPECT_EQ(this->chosen(segment), 5);
  // Result 7 doesn't exist yet, so this answer has no labels and the choice falls back to 6.
  this->answer(aroundNode, 7);
  EXPECT_EQ(this->chosen(segment), 6);
  this->cspf->pqInfoIs(result(7, {7}));
  EXPECT_EQ(this->chosen(segment), 7);
  // Even with a result stored under it, this index means that the service found no path.
  this->cspf->pqInfoIs(result(kNoPqIdx, {4}));
  this->answer(aroundNode, kNoPqIdx);
  EXPECT_EQ(this->chosen(segment), 6);
  this->cspf->pathStatusDel(aroundLink->pathKey());
  EXPECT_EQ(this->chosen(segment), kNoPqIdx);
  // The choice went to 6, 5, 6, 7, 6 and none, which makes six changes. Having no repair at the
  // start isn't one.
  EXPECT_EQ(this->changeNum(segment), 6u);
}

TYPED_TEST(RepairSelectionTest, TellsOfNewLabelsWhileTheClockStandsAndOfNothingElse) {
  this->answer(this->protect(this->key), 5);
  EXPECT_EQ(this->changeNum(this->key), 1u);
  // The index stays 5 and no time has passed, so neither the choice nor a time stamp shows the new
  // label. The change number still has to rise.
  this->bind(4, {loopback(5)}, 777);
  EXPECT_EQ(this->changeNum(this->key), 2u);
  // The clock moves on and the limit falls from 6 to 5, but a single label still fits. Work that
  // ends in the same labels must not be told.
  this->scheduler->runFor(1);
  this->config->reserveServiceLabelIs(true);
  EXPECT_EQ(this->changeNum(this->key), 2u);
}

TYPED_TEST(RepairSelectionTest, WithholdsNewRepairsDuringMicroloopValidation) {
  auto& segment = this->key;
  const auto validation = make<Cspf::MicroloopValidationConfig>();
  // This is the interface of the segment's own way, not of the repair.
  validation->intfIs(via(2).intf);
  this->mvConfigs->mvConfigIs({Cspf::IgpSource::isis, 9, 1}, validation);
  const auto asked = this->protect(segment);
  this->answer(asked, 5);
  EXPECT_EQ(this->chosen(segment), 5) << "another level";
  this->mvConfigs->mvConfigIs(kTopology, validation);
  // The scheduler doesn't run between the two answers, so the short time without a current answer
  // must not cost the segment its repair.
  this->answer(asked, 5, 1), this->answer(asked, 5);
  EXPECT_EQ(this->chosen(segment), 5) << "a repair that stands stays";

  // Index 6 would be a new repair, so it is withheld, and the old one goes because its answer has
  // gone.
  this->answer(asked, 6);
  EXPECT_EQ(this->chosen(segment), kNoPqIdx);
  const uint32_t changeNum = this->changeNum(segment);
  // An interface that the segment doesn't use comes and goes, which must not count as a change.
  validation->intfIs(via(3).intf), validation->intfDel(via(3).intf);
  EXPECT_EQ(this->changeNum(segment), changeNum);
  // The answer for 6 has waited, and is taken without being sent again.
  validation->intfDel(via(2).intf);
  EXPECT_EQ(this->chosen(segment), 6);

  validation->intfIs(via(2).intf);
  this->answer(asked, 5);
  EXPECT_EQ(this->chosen(segment), kNoPqIdx);
  // Deleting the whole config has to release the repair just as deleting the interface did.
  this->mvConfigs->mvConfigDel(kTopology);
  EXPECT_EQ(this->chosen(segment), 5);

  // Validation is in force again for Ethernet2, but without the toggle the new repair isn't
  // withheld.
  const Kiv::ToggleHeld off("IgpAgnosticUloop", "IgpLib.json", false);
  this->mvConfigs->mvConfigIs(kTopology, validation);
  this->answer(asked, 6);
  EXPECT_EQ(this->chosen(segment), 6);
}

TEST_F(CspfResponseTest, ADeferredRouteGetsItsRepairAfterwards) {
  // Only the route of the flexible algorithm is deferred, so the same result is usable for
  // kPrefix.
  sr->srRouteForPfxAlgoIs({.prefixAlgo = kFlexPrefix, .deferred = true});
  cspf->pqInfoIs(result(5, {5}));
  answer(protect(kPrefix), 5);
  answer(protect(kFlexPrefix), 5);
  EXPECT_EQ(chosen(kPrefix), 5);
  EXPECT_EQ(chosen(kFlexPrefix), kNoPqIdx);
  // The route comes again without the flag. No new answer follows, so the route's change alone has
  // to bring the repair.
  sr->srRouteForPfxAlgoIs({.prefixAlgo = kFlexPrefix});
  EXPECT_EQ(chosen(kFlexPrefix), 5);
}

TEST_F(CspfResponseTest, AnIndexThatIsUsedAgainNeverGivesItsOldLabels) {
  cspf->pqInfoIs(result(5, {5}));
  const auto asked = protect(kPrefix);
  answer(asked, 5);
  EXPECT_EQ(labels(5), "40005");
  // The order matters: the segment lets go of index 5 before the result is deleted. After that
  // nothing may be left under the index, as the service can give it to another path.
  cspf->pathStatusDel(asked->pathKey());
  EXPECT_EQ(chosen(kPrefix), kNoPqIdx);
  cspf->pqInfoDel(5);
  EXPECT_EQ(labels(5), "none");
}

TEST_F(CspfResponseTest, AnAnswerThatGoesBeforeItsReviewLeavesNoRepair) {
  cspf->pqInfoIs(result(5, {5}));
  // Another destination makes this a separate request. Index 5 thus has labels already, while
  // kPrefix has no answer yet.
  answer(protect({loopback(7)}, Mode::link, 7), 5);
  const auto asked = protect(kPrefix);
  EXPECT_EQ(chosen(kPrefix), kNoPqIdx);

  answer(asked, 5);
  // The scheduler hasn't run since the answer, so its review is still waiting. A config that is
  // made now takes the answer at once, and the review must still notice when that answer goes.
  out.fecConfigMap->fecConfigDel(buildFec(kPrefix));
  EXPECT_EQ(out.fecConfigMap->fecConfigIs(buildFec(kPrefix))->repairPathIdx(), 5) << "read before the review";
  cspf->pathStatusDel(asked->pathKey());
  EXPECT_EQ(chosen(kPrefix), kNoPqIdx);
}

TEST_F(CspfResponseTest, AFecConfigGetsItsRepairWhenItComes) {
  cspf->pqInfoIs(result(5, {5}));
  answer(protect(kPrefix), 5);
  EXPECT_EQ(chosen(kPrefix), 5);
  out.fecConfigMap->fecConfigDel(buildFec(kPrefix));
  // The segment leaves the set with its config, without a run of the scheduler.
  EXPECT_EQ(out.srProtectedSegment->protectedPfxSegments(), 0u);
  out.fecConfigMap->fecConfigIs(buildFec(kPrefix));
  EXPECT_EQ(chosen(kPrefix), 5);
}

TEST_F(CspfResponseTest, AQNodeKeepsItsPeerTableUntilItsLastResultGoes) {
  // R6 is the last node of the path and so the Q node.
  cspf->pqInfoIs(result(1, {5, 6}));
  const auto requested = out.plbtRequests->dsRouter(router(6));
  ASSERT_TRUE(requested);
  // The results change P, add a second user of R6, and then move the first to R8. At each step one
  // result still ends at R6, so its request must stay the same object and not be made again.
  cspf->pqInfoIs(result(1, {7, 6}));
  cspf->pqInfoIs(result(2, {6}));
  cspf->pqInfoIs(result(1, {7, 8}));
  EXPECT_EQ(out.plbtRequests->dsRouter(router(6)), requested);
  // An empty path has no Q node, which releases R6 and leaves R8 from result 1.
  cspf->pqInfoIs(result(2, {}));
  EXPECT_EQ(out.plbtRequests->dsRouters(), 1u);
  EXPECT_TRUE(out.plbtRequests->dsRouterHas(router(8)));
}

TEST_F(CspfResponseTest, TheEndWithdrawsAllButWhatTheOtherFamilyHas) {
  const AdjacencySegmentKey v6Adjacency{value(1013), true};
  // Stands for what the machine of the IPv6 family has put into the shared table.
  out.srProtectedSegment->protectedAdjSegmentIs(v6Adjacency);
  cspf->pqInfoIs(result(5, {5}));
  // The adjacency shares its request with kPrefix, so the one answer below serves both.
  protect(kAdjacency);
  answer(protect(kPrefix), 5);
  EXPECT_EQ(chosen(kAdjacency), 5);

  sm = nullptr;
  EXPECT_EQ(chosen(kPrefix), kNoPqIdx);
  // One change for the repair that came and one for its withdrawal.
  EXPECT_EQ(changeNum(kPrefix), 2u);
  EXPECT_EQ(chosen(kAdjacency), kNoPqIdx);
  EXPECT_TRUE(out.srProtectedSegment->protectedAdjSegmentHas(v6Adjacency));
  EXPECT_EQ(out.plbtRequests->dsRouters(), 0u);
  EXPECT_EQ(out.routerToNodeSegmentMapPerAlgo->routerToNodeSegmentMaps(), 0u);

  // The answers are still in the status table, so the new machine finds both repairs again from
  // its first pass.
  start();
  EXPECT_EQ(chosen(kPrefix), 5);
  EXPECT_EQ(chosen(kAdjacency), 5);
}

TEST_F(CspfResponseTest, AConnectorThatTwoSegmentsGiveStaysUntilBothHaveGone) {
  // The same label and system ID in instance 8 instead of 9 give another key, but the same
  // connector from R5 to R6.
  const Memtab::SegmentRouting::AdjacencySegmentKey twin{value(56), Mpls::RouterId::isis(systemId(5), 8)};
  adjacency(5, 6, value(56), kLocal);
  sr->v4AdjSegmentIs({twin, kLocal, {{link(5, 6), router(6), 10, 2}}});
  cspf->pqInfoIs(result(5, {5, 6}));
  answer(protect(kFlexPrefix), 5);
  // The first deletion must not take the connector away while the other segment still gives it.
  sr->v4AdjSegmentDel(twin);
  EXPECT_EQ(labels(5, kFlex), "40105/56");
  sr->v4AdjSegmentDel({value(56), router(5)});
  EXPECT_EQ(labels(5, kFlex), "none");
}

TEST_F(CspfResponseTest, WhoeverWatchesIsToldWhyALabelIsIgnored) {
  cspf->pqInfoIs(result(5, {5}));
  answer(protect(kPrefix), 5);
  // The capture starts after the set-up, so that it holds just what the next binding causes.
  Trace::TextCapture traces("TiLfaCspfResponseSm=9");
  // Result 5 goes over R4, so a label that R6 binds for the same prefix can't belong to its stack.
  bind(6, {loopback(5)}, 60005);
  EXPECT_THAT(traces.take(),
              testing::HasSubstr("not first-hop router for PqIdx 5 ignore peer-label channge for 192.0.2.5/32"));
  EXPECT_EQ(labels(5), "40005");
  bind(4, {loopback(5)}, 777);
  EXPECT_EQ(labels(5), "777");
}

// Changes one input after the other, in a network so small that most changes matter.
class RandomChanges : public Repairs, public Testbed::Dice {
 public:
  explicit RandomChanges(std::mt19937& numbers) : Dice{numbers} {
    // Slices of one to three entries leave work in the queues, so that later changes meet it half
    // done.
    scheduler->sliceIs(1 + below(3));
    neighbours->fibViaToIdIs(via(5), router(5));
    // Three prefixes, two algorithms and two modes make twelve requests. They belong to six FECs,
    // since both modes of a prefix and algorithm share one.
    for (int n = 4; n < 7; ++n)
      for (const uint8_t algo : {uint8_t{0}, kFlex})
        for (const Mode mode : {Mode::node, Mode::link}) asked_.push_back(protect({loopback(n), algo}, mode, n));
    // The tables are filled before the start, so the machine's first pass already has varied data.
    for (int i = 0; i < 300; ++i) change();
    start();
  }

  void change() {
    const int n = anyRouter();
    // One change in eight takes something away, so the tables stay fairly full.
    const bool remove = below(8) == 0;
    // The prefix number runs from 3 to 6, so it can also be one that has no FEC config here.
    const PrefixAlgoKey key{loopback(anyRouter() - below(2)), static_cast<uint8_t>(below(2) * kFlex)};
    // Cases 5 and 6 double the share of the answers, and 8 to 11 fall to the default, which gives
    // adjacencies four changes in twelve.
    switch (below(12)) {
      case 0:
        return remove ? void(sr->globalBlockDel(router(n))) : sr->globalBlockIs({router(n), {1000 * below(9), 100}});
      case 1:
        return changePrefixSegment(key, remove);
      case 2:
        // Labels start at 16, above the range that MPLS reserves.
        return remove ? void(peers->bindingTableIs(router(n))->bindingDel(buildFec(key)))
                      : bind(n, key, 16 + below(99));
      case 3:
        return changeNeighbours(remove);
      case 4:
        // With only four indexes, the same one soon stands for another path, which is the case
        // that the machine must handle with care.
        return remove ? void(cspf->pqInfoDel(below(4))) : changeResult();
      case 5:
      case 6: {
        const auto& asked = asked_[below(asked_.size())];
        return remove ? void(cspf->pathStatusDel(asked->pathKey())) : answer(asked, below(4), below(8) == 0);
      }
      case 7:
        // There is no machine yet while the constructor makes its changes, so the depth is 6 at
        // the start. Later it is 2 to 4, which makes many stacks too long.
        hardware->nexthopGroupMplsLabelStackSizeIs(sm ? 2 + below(3) : 6);
        return config->reserveServiceLabelIs(remove);
      default:
        return changeAdjacency(n, remove);
    }
  }

 private:
  int anyRouter() { return 4 + below(3); }
  void changePrefixSegment(const PrefixAlgoKey& key, bool remove) {
    // Every prefix has the same index, so a peer's label for it comes from the bindings. One
    // segment in six isn't a node segment.
    const PrefixSegmentInfo info{index(1), below(6) ? PrefixSegmentInfo::kNode : uint8_t{0}, router(anyRouter())};
    if (key.algorithm)
      remove ? void(sr->prefixSegmentWithAlgoDel(key)) : sr->prefixSegmentWithAlgoIs({key, info});
    else
      remove ? void(sr->prefixSegmentDel(key.prefix)) : sr->prefixSegmentIs({key.prefix, info});
  }
  void changeNeighbours(bool remove) {
    if (remove && below(4) == 0) peers->bindingTableDel(router(anyRouter()));
    // A removal takes away the whole mapping from next hops to routers, until a later change of
    // this kind puts it back.
    corestore->nhIpTableIs(remove ? nullptr : neighbours);
    neighbours->fibViaToIdIs(via(4 + below(2)), router(anyRouter()));
  }
  void changeResult() {
    // One to three nodes are drawn on their own, so a router can occur twice in a row.
    std::vector<int> path(1 + below(3));
    for (int& n : path) n = anyRouter();
    PqInfo info = result(below(4), path);
    if (below(2)) info.nextHop = via(5).nextHop, info.nextHopIntf = via(5).intf;
    cspf->pqInfoIs(info);
  }
  void changeAdjacency(int from, bool remove) {
    const uint32_t number = below(6);
    // The numbers 0 to 2 give the indexes 20 to 22, and 3 to 5 the label values 23 to 25.
    const SegmentIdentifier sid{20 + number, number >= 3};
    if (remove) return void(sr->v4AdjSegmentDel({sid, router(from)}));
    // Three times in four the number fixes the neighbour, so that segments often come back with
    // the same target and differ in other ways.
    const int to = below(4) ? 4 + number % 3 : anyRouter();
    // Link 1 alone, which the results use, has four chances in six. The others are link 2 and both
    // links together.
    const std::vector<uint32_t> links[] = {{1}, {1}, {1}, {1}, {2}, {1, 2}};
    adjacency(from, to, sid, below(2) ? kLocal : kGlobal, links[below(6)], below(4) ? 10 : 5);
  }

  std::vector<Ptr<const TiLfaDedupPathKey>> asked_;
};

TEST(CspfResponseRandomTest, RepairsAreThoseOfAFreshStartAndEachChangeIsTold) {
  uint32_t repairs = 0;
  Testbed::forEachSeed(8, [&](std::mt19937& random) {
    RandomChanges r(random);
    // For each FEC, the change number and the repair as they were at the end of the last step.
    std::map<Mpls::FwdEqvClass, std::pair<uint32_t, RepairVia>> last;
    for (int step = 0; step < 250; ++step) {
      SCOPED_TRACE(Testbed::text("step ", step));
      for (uint32_t changes = 1 + r.below(3); changes--;) {
        r.change();
        // A single task may run between changes, so that they reach the machine at different
        // stages of its work.
        if (r.below(2)) r.scheduler->runNext();
      }
      const CspfResponseInputs fresh = r.inputs();
      // The new map is empty, and the fresh machine can choose a repair only for a FEC that has a
      // config there.
      for (const FecConfig& each : r.out.fecConfigMap->fecConfig()) fresh.fecConfigMap->fecConfigIs(each.fwdEqvClass());
      const auto judge = Kiv::machine<CspfResponseSm>(fresh);
      // Both machines use this scheduler, so this run brings each of them to rest.
      r.scheduler->runUntilIdle();

      ASSERT_EQ(r.out.plbtRequests->dsRouters(), fresh.plbtRequests->dsRouters());
      for (const FecConfig& each : r.out.fecConfigMap->fecConfig()) {
        const Mpls::FwdEqvClass& fec = each.fwdEqvClass();
        const PqIdx pqIdx = r.chosen(PrefixAlgoKey::of(fec));
        ASSERT_EQ(pqIdx, fresh.fecConfigMap->fecConfig(fec)->repairPathIdx());
        RepairVia now = r.out.pqStatus->repairVia({pqIdx, fec.algoId()});
        // The two machines may have built the same repair at different times, so the time is taken
        // over before comparing.
        now.lastUpdatedTime = fresh.pqStatus->repairVia(now.key()).lastUpdatedTime;
        ASSERT_EQ(now, fresh.pqStatus->repairVia(now.key()));
        // The clock must not make two steps look different either.
        now.lastUpdatedTime = 0;
        const auto before = std::exchange(last[fec], {each.changeNum(), now});
        // A repair that differs from the last step needs a new change number. The number may also
        // rise without a difference, since a repair can change and change back within a step.
        ASSERT_TRUE(before.second == now || before.first != each.changeNum());
        // Counts the stacks with two labels or more, which take more than a plain binding.
        repairs += now.labelStack.size() > 1;
      }
    }
  });
  // Six FECs over 250 steps give 1500 repairs to look at for each seed. The count guards against a
  // test that passes because hardly any repair came about, and holds only for the usual seeds.
  if (!Testbed::usualSeeds()) return;
  EXPECT_GT(repairs, 1000u);
}

}  // namespace
}  // namespace MplsAgent::TiLfa
