/*
 * Plays one IGP, its FIB adjacencies and its CSPF service for the first router of a changing
 * random network. The network's state is turned into single writes, which wait in a queue and are
 * released a few at a time. Between them the misstate and misanswer methods write contradictory
 * values straight to the same tables, past the queue. mend() drops the queue, restores the
 * directories and plays the truth to its end; answer() does the same for replies to the current
 * requests, behind whatever is still waiting.
 */
#include "testbed/random/RandomIgp.h"

#include <set>

#include "platform/cspf/TopologyExport.h"
#include "platform/kiv/value/Text.h"
#include "platform/protocols/FlexAlgoConfig.h"
#include "testbed/CspfService.h"
#include "testbed/network/RepairPaths.h"

namespace Testbed {

using namespace Mpls::SegmentRouting;
using Memtab::Fib::FecId;
using Routing::Topology::ExportPath;
using Zonet::AddressFamily;

constexpr Node kSelf = 0;

// Initialisation follows the order of the members, so variety_ must stay declared before
// topology_, which is drawn from it. Its minimum of three routers is what lets the body use nodes
// 1 and 2 unchecked.
RandomIgp::RandomIgp(Router& router, std::mt19937& numbers, Mpls::Protocol protocol, uint64_t firstAdjacency)
    : Dice{numbers},
      igp(router, protocol),
      router_(router),
      fib_(router),
      igps_(router.central<Kiv::Dir>("segmentrouting")),
      instances_(router.central<Kiv::Dir>(text("segmentrouting/", protocol))),
      variety_{.minRouters = 3, .maxRouters = 5, .igp = protocol, .ipv6 = oneIn(2), .protection = !oneIn(6)},
      topology_(randomTopology(numbers, variety_)) {
  fecIds_.first = firstAdjacency;
  fecIds_.changeInPlace = oneIn(2);
  if (oneIn(2)) topology_.routers[kSelf + 1].srgb = {};  // a neighbour that speaks only LDP
  if (!oneIn(6)) return;
  // More segments than the agent handles in one go.
  for (uint8_t n = 0; n < 40; ++n)
    topology_.prefixSegments.push_back(
        {.key = {Zonet::IpGenPrefix(Zonet::IpGenAddr(AddressFamily::ipv4, {203, 0, 113, n}))},
         .sid = {8000u + n, true},
         .originators = {{kSelf + 2, {}}},
         .protection = FrrProtectionMode::link});
}

void RandomIgp::change() {
  const uint32_t what = below(100);
  // A batch is a power of two from 1 to 256, so the agent sees both single writes and long runs of
  // them.
  if (what < 35) return catchUp(1u << below(9));
  if (what < 47) return changeNetwork();
  if (what < 55) return later(answers());
  if (what < 61) return changeSetting();
  if (what < 65) return changeValidation();
  if (what < 66) return changeDirectory();
  if (what < 73) return misstateRouter();
  if (what < 83) return misstatePrefixSegment();
  if (what < 91) return misstateAdjacencySegment();
  misanswer();
}

void RandomIgp::mend() {
  // Waiting writes may describe an earlier network or answer old requests, so they are dropped
  // before the truth is worked out.
  underWay_.clear();
  // changeDirectory() may have removed or replaced either entity. The pointers kept since
  // construction put them back under their proper names.
  igps_->entityPtrIs(text(igp.protocol), instances_);
  instances_->entityPtrIs(L3::DEFAULT_NS, igp.status);
  // misstateRouter() can take this table away; an empty one is put in its place before the truth
  // is worked out.
  if (!igp.status->nhIpTable()) igp.status->nhIpTableIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
  later(truth());
  finish();
}

std::vector<Zonet::IpGenPrefix> RandomIgp::rivalsForExplicitNull() const {
  std::vector<Zonet::IpGenPrefix> rivals;
  std::set<AddressFamily> taken;
  for (const auto& segment : topology_.prefixSegments) {
    const auto own = segment.originators.find(kSelf);
    if (own == segment.originators.end() || !own->second.explicitNull) continue;
    // The first segment of a family, in the order of the topology, takes the label and is left
    // out. With IPv4 A, IPv6 B and IPv4 C all asking for it, only C is returned.
    if (!taken.insert(segment.key.prefix.af()).second) rivals.push_back(segment.key.prefix);
  }
  return rivals;
}

void RandomIgp::answer() {
  later(answers());
  finish();
}

void RandomIgp::finish() {
  // One pace from 1 to 128 holds for the whole run. At 1 the scheduler gets a turn before each
  // write, at 128 before about one in 128. No turn follows the last write, so the agent may still
  // have work when this returns.
  for (const uint32_t pace = 1u << below(8); !underWay_.empty(); catchUp(1)) {
    if (oneIn(pace)) router_.host.scheduler()->runNext();
    if (oneIn(8 * pace)) router_.runFor(0.06);
  }
}

// Only the writes of one batch are mixed. Batches keep their order, so a newer truth lands after
// an older one.
void RandomIgp::later(std::vector<Step> steps) {
  std::ranges::shuffle(steps, random);
  std::ranges::move(steps, back_inserter(underWay_));
}

void RandomIgp::catchUp(size_t steps) {
  for (; steps && !underWay_.empty(); --steps) {
    // The step is taken out of the queue before it runs, since its write can raise a notice that
    // calls change() and so adds or removes steps. The loop looks at the queue afresh each time.
    const Step step = std::move(underWay_.front());
    underWay_.pop_front();
    step();
  }
}

// The adjacencies of others stay as they are.
std::vector<Step> RandomIgp::truth() {
  // Only the low 32 bits of the id count. The subtraction is unsigned, so one comparison covers
  // both ends: with first = 5000, 5003 gives 3 and is own, while 4999 wraps to a huge number and
  // is not. Two players on one router therefore need starts at least kAdjacencies apart.
  const auto isOwn = [this](FecId id) { return static_cast<uint32_t>(id.value) - fecIds_.first < kAdjacencies; };
  return stepsTo(IgpView(topology_, kSelf, fecIds_), igp, fib_, isOwn);
}

std::vector<Step> RandomIgp::answers() const {
  std::vector<Step> writes;
  for (const AddressFamily af : {AddressFamily::ipv4, AddressFamily::ipv6}) {
    // Paths are sought in the network as it is now, which may be ahead of what the IGP has
    // published. The lambda refers to the loop's `af`, so no step may keep it for later.
    const auto find = [&](const auto& request) { return findRepairPath(topology_, kSelf, af, request); };
    std::ranges::move(CspfService(router_, af, text("tilfa", igp.protocol)).answers(find), back_inserter(writes));
  }
  return writes;
}

// Other routers may really advertise blocks and indexes that give no label.
void RandomIgp::changeNetwork() {
  // The topology changes at once, but the agent hears of it only as the queued writes are
  // released.
  for (uint32_t changes = 1 + below(3); changes; --changes) changeAtRandom(topology_, random, variety_);
  if (oneIn(10)) topology_.routers[kSelf].fastReroute = !oneIn(3);
  if (oneIn(8)) {
    const Node node = below(topology_.routers.size());
    topology_.routers[node].srgb = oddBlock();
  }
  // Adding the segment's position keeps the odd numbers of different segments apart: segment 2
  // gets 0xfffff002 or 0x100002. Both are beyond the 20 bits of an MPLS label.
  if (const uint32_t segment = below(topology_.prefixSegments.size()); oneIn(8))
    topology_.prefixSegments[segment].sid = {(oneIn(2) ? 0xfffff000 : 0x100000) + segment};
  // The limit keeps the queue from growing without end. Nothing is lost by skipping, because
  // truth() describes the whole network and the next call includes this change.
  if (underWay_.size() < 500) later(truth());
}

// What the network doesn't decide.
void RandomIgp::changeSetting() {
  // The definition and the constraint of the algorithm come and go separately, so either can exist
  // alone. The colour and the mark that it is defined are separate writes too.
  const auto algorithms = router_.central<FlexAlgo::Config>("te/flexalgo/config");
  const Memtab::SegmentRouting::LevelAlgoInstNumKey flexAlgo{kLevel2, Topology::kFlexAlgo, Topology::kInstance};
  const uint32_t what = below(12);
  if (what < 2) return igp.status->localNoPhpIs(oneIn(3));
  if (what < 3) return void(algorithms->definitionDel(Topology::kFlexAlgo));
  if (what < 4) return algorithms->definitionIs(Topology::kFlexAlgo)->colorIs(below(3));
  if (what < 5) return algorithms->definitionIs(Topology::kFlexAlgo)->colorDefinedIs(!oneIn(3));
  if (what < 6) return void(igp.tables->flexAlgoConstraintDel(flexAlgo));
  if (what < 9)
    return igp.tables->flexAlgoConstraintIs(
        {flexAlgo,
         {.excludeSrlg = oneIn(4), .topoId = topoIdOf(topology_), .requestType = 1, .algo = Topology::kFlexAlgo}});
  // This touches only a segment that the IGP has already published; it doesn't create one.
  if (const auto segment = igp.status->adjacencySegment(any(topology_.adjacencySegments).key))
    segment->protectionSrlgIs(static_cast<ProtectionSrlg>(below(3)));
}

// Interfaces are checked for microloops.
void RandomIgp::changeValidation() {
  const AddressFamily af = anyFamily();
  const Cspf::TopoId topoId = topoIdOf(topology_);
  const std::string name = text(igp.protocol, af);
  const auto exports = router_.central<Kiv::Dir>("routing/topoDbExport");
  const auto validation = router_.central<Cspf::MicroloopValidationConfig>(
      text("routing/", igp.protocol, "/microloopValidationConfig/", af == AddressFamily::ipv4 ? "ip/" : "ip6/",
           topoId.instance, '/', topoId.level, "/topology"));
  const uint32_t what = below(10);
  if (what < 3) return validation->intfIs(anyHop().intf());
  if (what < 6) return validation->intfDelAll();
  // The IGP's tables are an entity of the wrong kind for this place, where an ExportPath belongs.
  if (what < 7) return oneIn(2) ? void(exports->deleteEntity(name)) : exports->entityPtrIs(name, igp.tables);
  const auto path = Lumo::make<ExportPath>(name);
  // The path is entered while still blank and filled in afterwards, so a reader can meet it half
  // done. The mark of completeness must stay the last write.
  exports->entityPtrIs(name, path);
  path->topoIdIs(topoId);
  path->afIs(af);
  path->exportNameIs("topology");
  path->updateCompleteIs(true);
}

// Entities go, come back, are exchanged, or are of a wrong type.
void RandomIgp::changeDirectory() {
  const bool outer = oneIn(2);
  const Ptr<Kiv::Entity> right = outer ? Ptr<Kiv::Entity>(instances_) : Ptr<Kiv::Entity>(igp.status);
  // Half the choices are the right entity. The fresh Dir has the right type only in the outer
  // directory and the fresh Status only in the inner one, so each serves as an empty substitute in
  // one place and as a wrong type in the other.
  const Ptr<Kiv::Entity> entities[] = {right, right, right, nullptr, Lumo::make<Kiv::Dir>("x"), Lumo::make<Status>()};
  const std::string name = oneIn(6) ? "other" : outer ? text(igp.protocol) : L3::DEFAULT_NS;
  Kiv::Dir& dir = outer ? *igps_ : *instances_;
  // The other methods write through igp.status directly, so updates go on even while it can't be
  // found in the directory.
  oneIn(6) ? void(dir.deleteEntity(name)) : dir.entityPtrIs(name, any(entities));
}

void RandomIgp::misstateRouter() {
  Status& status = *igp.status;
  const Mpls::RouterId other = anyRouter();
  const Mpls::FibVia via = anyHop().via(AddressFamily::ipv4);
  const uint32_t what = below(12);
  if (what < 1) return status.igpRtrIdIs(other);
  // A block that starts at 0, 1 or 2 runs into the label values 0 to 15, which MPLS reserves.
  if (what < 3) return status.srgbIs(oneIn(2) ? oddBlock() : Mpls::LabelRange{below(3), 160});
  if (what < 5) return igp.globalBlockIs(other, oneIn(2) ? oddBlock() : Mpls::LabelRange{below(3), 160});
  if (what < 6) return void(igp.tables->globalBlockDel(other));
  if (what < 7) return status.nhIpTableIs(oneIn(2) ? nullptr : Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
  if (what < 8) return status.peerReachabilityTableIs(nullptr);
  if (what < 10) return igp.neighbourIs(oneIn(6) ? Mpls::FibVia() : via, other);
  if (what < 11) return void(status.peerOrigPfxTableDel(other));
  // This router's own flags are spared; only those of others are deleted.
  if (other != topology_.routerId(kSelf)) status.pfxSegmentFlagsTableDel(other);
}

void RandomIgp::misstatePrefixSegment() {
  PrefixAlgoKey key = any(topology_.prefixSegments).key;
  if (oneIn(10)) key.prefix = {};
  // This gives 0, 127 or 254, none of them the 128 that the network uses.
  if (oneIn(10)) key.algorithm = static_cast<uint8_t>(127 * below(3));
  const uint32_t what = below(12);
  if (what < 3)
    return igp.prefixSegmentIs(
        key, {anySid(), static_cast<uint8_t>(below(32)), anyRouter(), static_cast<uint8_t>(below(5)), !oneIn(4),
              static_cast<FrrProtectionMode>(below(4)), static_cast<ProtectionSrlg>(below(4))});
  if (what < 4) return igp.prefixSegmentDel(key);
  if (what < 5) return igp.routeDel(key);
  if (what < 7) return igp.routeIs(key, anyAdjacency());
  if (what < 8) return igp.popAndLookupIs(key.prefix);
  if (what < 9) {
    const PfxSegmentFlags flags{oneIn(2), oneIn(2)};
    return igp.originatorIs(key, anyRouter(), flags);
  }
  auto route = igp.tables->srRoute(key.prefix);
  // The adjacency goes while the route that names it stays, so the route points at nothing.
  if (what < 10) return route.fecId ? fib_.adjacencyDel(route.fecId) : void();
  // The route is a copy, so both changes reach the table in a single write.
  route.deferred = oneIn(2);
  if (oneIn(3)) route.routeType = static_cast<Routing::Fib::RouteType>(below(256));
  igp.tables->srRouteIs(route);
}

void RandomIgp::misstateAdjacencySegment() {
  // One key in three is made up and need not belong to any link.
  const AdjacencySegmentKey key =
      oneIn(3) ? AdjacencySegmentKey{anySid(), oneIn(2)} : any(topology_.adjacencySegments).key;
  const uint32_t what = below(8);
  if (what < 1) return void(igp.status->adjacencySegmentDel(key));
  if (what < 2) return igp.status->adjacencySegmentIs(key)->initializedIs(oneIn(2));
  if (what < 3) return igp.tables->v4AdjSegmentIs({{key.sid, anyRouter()}, static_cast<uint8_t>(below(16))});
  if (what < 4) return igp.tables->v4AdjSegmentIs({{key.sid, anyRouter()}, 0, {{linkKeyOf(topology_, anyHop())}}});
  // Owner and isLocal are drawn independently, so a segment may be called local and belong to
  // another router. It gets up to two next hops, and may have none.
  Igp::Adjacency adjacency{.owner = oneIn(2) ? topology_.routerId(kSelf) : anyRouter(),
                           .isLocal = oneIn(2),
                           .neighbour = anyRouter(),
                           .fecId = anyAdjacency(),
                           .protection = static_cast<FrrProtectionMode>(below(3))};
  for (uint32_t count = below(3); count; --count)
    adjacency.nexthop.push_back(oneIn(8) ? Mpls::FibVia() : anyHop().via(key.af()));
  igp.adjacencySegmentIs(key, adjacency);
}

void RandomIgp::misanswer() {
  const AddressFamily af = anyFamily();
  const CspfService service(router_, af, text("tilfa", igp.protocol));
  // The index is drawn without regard to the results that exist, so an answer can point to a
  // result that was never written.
  const auto index = oneIn(8) ? Cspf::Lfa::kNoPqIdx : static_cast<Cspf::Lfa::PqIdx>(below(4));
  if (oneIn(6)) return service.resultDel(index);
  if (const auto requests = service.requests(); oneIn(2)) {
    Cspf::PathConfig request = requests.empty() || oneIn(8) ? Cspf::PathConfig() : any(requests);
    // One time in four the sequence number is moved on by one, so the answer no longer fits the
    // request it was made from.
    request.refreshReqSeq += oneIn(4);
    return service.answerIs(request, index);
  }
  const Mpls::FibVia via = oneIn(8) ? Mpls::FibVia() : anyHop().via(af);
  Cspf::Lfa::PqInfo result{index, via.nextHop, via.intf, oneIn(8) ? Cspf::TopoId() : topoIdOf(topology_)};
  for (uint32_t count = oneIn(12) ? 200 : below(4); count; --count) {
    const Hop hop = anyHop();
    result.path.push_back(oneIn(12) ? Cspf::IgpRouterId() : vertexOf(topology_, hop.from));
    // A path of n vertices has n - 1 links, so the last round, with count 1, adds none: three
    // vertices get two links. Dropping one in eight makes the two lists disagree.
    if (count > 1 && !oneIn(8)) result.link.push_back(linkKeyOf(topology_, hop));
  }
  service.resultIs(result);
}

// Also one that the network lacks, one of another kind, and none.
Mpls::RouterId RandomIgp::anyRouter() const {
  if (oneIn(8)) return oneIn(2) ? Mpls::RouterId() : Mpls::RouterId::fromAddress(Zonet::IpGenAddr("2001:db8::9"));
  // With three routers this draws 0 to 3, and 3 is the one the network lacks.
  return topology_.routerId(below(topology_.routers.size() + 1));
}

// Mostly one that leaves this router.
Hop RandomIgp::anyHop() const {
  const std::vector<Hop> own = topology_.hopsFrom(kSelf);
  // This router has no hops while all its links are down; the list of adjacency segments then
  // serves instead and must not be empty.
  return own.empty() || oneIn(3) ? any(topology_.adjacencySegments).hop : any(own);
}

Mpls::LabelRange RandomIgp::oddBlock() const {
  // Read as first label and count, the first block has 64 labels up to 0xfffff and 96 beyond the
  // 20-bit range. The second wraps past 32 bits after 64, the third lies wholly above the range,
  // and the count of the last makes its end overflow.
  constexpr Mpls::LabelRange kBlocks[] = {{0xfffc0, 160}, {0xffffffc0, 160}, {0x7fffc0, 160}, {20000, 0xffffffff}};
  return any(kBlocks);
}

// Often that of another segment.
SegmentIdentifier RandomIgp::anySid() const {
  // 0xfffff is the largest 20-bit label and 0x100000 the first number past it.
  constexpr uint32_t kNumbers[] = {0, 3, 100, 0xfffff, 0x100000, 0x800001, 0xffffffff};
  return oneIn(2) ? any(topology_.prefixSegments).sid : SegmentIdentifier{any(kNumbers), oneIn(2)};
}

FecId RandomIgp::anyAdjacency() const {
  // Six numbers from the start of this player's range, few enough that they often hit an adjacency
  // in use. Half of the eight choices below are built from them.
  const uint64_t own = fecIds_.first + below(6);
  const FecId ids[] = {{own}, {own}, {own}, Fib::ipv6Id(own), {}, {1}, FecId::tunnelIdToFecId(7), {~uint64_t{0}}};
  return any(ids);
}

}  // namespace Testbed
