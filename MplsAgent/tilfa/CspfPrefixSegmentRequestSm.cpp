/*
 * Turns the state of prefix segments, their routes and flexible-algorithm constraints into path
 * requests. Changes in the watched tables, and a walk at the start, only put segment keys on a
 * queue. When a key's turn comes, addOrDeletePathConfig() reads the tables anew and decides for
 * each protection mode whether a request stands, changes or goes. An empty constraint passes
 * through the build methods as the sign that no request is possible, and ends as a withdrawal.
 */
#include "MplsAgent/tilfa/CspfPrefixSegmentRequestSm.h"

#include "MplsAgent/tilfa/Topologies.h"
#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfRequestSm");

namespace MplsAgent::TiLfa {

using Cspf::IgpSource;
using Memtab::SegmentRouting::LevelAlgoInstNumKey;
using SrStatus = Memtab::SegmentRouting::Status;

CspfPrefixSegmentRequestSm::CspfPrefixSegmentRequestSm(const Ptr<Zok::TaskScheduler>& scheduler,
                                                       Zonet::AddressFamily af, const Ptr<const SrIgpContext>& srIgpCtx,
                                                       Ptr<PrefixAlgoKeyPathKeyMapper> mapper,
                                                       Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable)
    : SegmentRequestSm(scheduler, stringValue(af) + "PrefixSegmentRequestSm", af, srIgpCtx, std::move(mapper),
                       std::move(tiLfaDedupPathKeyTable)),
      srMemtabStatus_(srIgpCtx->srMemtabStatus()),
      segments_(srMemtabStatus_) {
  // The tables have different key types. Key::of() brings each to the prefix and algorithm, so
  // that one handler serves segments and routes alike.
  const auto watchTable = [this]<class Table>() {
    watch<Table>(srMemtabStatus_, [this](const typename Table::Key& key) { handlePrefixSegment(Key::of(key)); });
  };
  Memtab::SegmentRouting::PrefixSegments::tables(watchTable);
  watchTable.operator()<SrStatus::srRouteAttr>();
  watchTable.operator()<SrStatus::srRouteForPfxAlgoAttr>();
  watch<SrStatus::flexAlgoConstraintAttr>(srMemtabStatus_,
                                          [this](const LevelAlgoInstNumKey& key) { handleFlexAlgoConstraint(key); });
}

void CspfPrefixSegmentRequestSm::handleInitialized() {
  TRACE_HANDLER();
  TRACE_DECISION("{}: Process all prefix segments to add to the review queue", af_);
  walks_.add(segments_, [this](const Segment& segment) { handlePrefixSegment(segment.key()); });
}

// The segment has changed, or its route.
void CspfPrefixSegmentRequestSm::handlePrefixSegment(const Key& key) {
  // The walk and the watches aren't limited to one address family, so keys of the other one are
  // dropped here.
  if (key.prefix.af() != af_) return;
  TRACE_HANDLER("prefix : {}, algo : {}", key.prefix, key.algorithm);
  // A segment that has gone and one that no longer needs protection take the same way: they are
  // queued if there are requests to withdraw.
  if (const auto* info = segments_.find(key); info && info->needProtection) {
    TRACE_DECISION("adding prefix protection (deferred)");
    queue(key);
  } else if (queueIfRequested(key)) {
    TRACE_DECISION("deleting prefix (deferred)");
  }
}

// The walk looks at the segments of all flexible algorithms, so one serves all constraints that change before it
// begins. A segment whose constraint is the same keeps its requests.
void CspfPrefixSegmentRequestSm::handleFlexAlgoConstraint(const LevelAlgoInstNumKey& key) {
  // The key matters only for the trace, since the walk isn't narrowed to its level, algorithm or
  // instance.
  TRACE_HANDLER(key.level, key.algo, key.instNum);
  walks_.addOnce(srMemtabStatus_->prefixSegmentWithAlgo(),
                 [this](const Segment& segment) { handlePrefixSegment(segment.key()); });
}

void CspfPrefixSegmentRequestSm::addOrDeletePathConfig(const Key& key) {
  TRACE_HANDLER("prefix : {}, algo : {}", key.prefix, key.algorithm);
  const auto route = srMemtabStatus_->route(key);
  // This comes before the look at needProtection, so even a segment that has lost its protection
  // keeps its requests for now. The watch on the routes queues the key again when the route
  // changes.
  if (route && route->deferred) {
    TRACE_DECISION("deferred for microloop avoidance");
    return;
  }
  // A segment that has gone gets a default info, so that the test of needProtection below covers
  // it too.
  const auto* info = segments_.find(key);
  const Segment segment{key, info ? *info : Memtab::SegmentRouting::PrefixSegmentInfo()};
  if (!segment.info.needProtection) {
    deletePathConfig(key, Mode::node);
    deletePathConfig(key, Mode::link);
  } else if (route && waitsForFib(key, route->fecId)) {
    // Without this branch, buildPathConstraint() would find no FEC and return an empty constraint,
    // and the requests would be withdrawn and soon made again.
    TRACE_DECISION("No FEC, keeping the requests");
  } else if (segment.info.protectionMode == Mode::node) {
    // The two modes are decided apart. If the node behind the next hop is unknown, the link
    // request can still stand.
    addPathConfig(segment, Mode::link);
    addPathConfig(segment, Mode::node);
  } else {
    // A segment that went from node to link protection still has its node request, which must go.
    deletePathConfig(key, Mode::node);
    addPathConfig(segment, Mode::link);
  }
}

void CspfPrefixSegmentRequestSm::addPathConfig(const Segment& segment, Mode mode) {
  TRACE_HANDLER("Prefix: {}, algo: {}, protectionMode: {}", segment.key().prefix, segment.key().algorithm, mode);
  Cspf::PathConstraint constraint = buildPathConstraint(segment, mode);
  // The check has to come before the SRLG settings, which belong to a constraint that is already
  // valid.
  if (!constraint) return deletePathConfig(segment.key(), mode);
  addSrlgSettings(constraint, segment.info.protectionSrlg);
  requestIs(segment.key(), mode, {destination(segment), constraint});
}

void CspfPrefixSegmentRequestSm::deletePathConfig(const Key& key, Mode mode) {
  TRACE_HANDLER("Prefix: {}, algo: {}, protectionMode: {}", key.prefix, key.algorithm, mode);
  // Empty content is how requestIs() is told to withdraw.
  requestIs(key, mode, {});
}

// For a node segment the destination is its router, so that all node segments of a router share their requests.
Cspf::Destination CspfPrefixSegmentRequestSm::destination(const Segment& segment) const {
  const IgpSource igp = srIgpCtx_->mplsSource().igpSource;
  // In IS-IS an anycast segment falls through to its prefix, because one router wouldn't stand for
  // it. For OSPF the router is taken even then.
  if (segment.info.isNode() && (igp == IgpSource::ospf || !segment.info.isAnycast()))
    return Cspf::Destination::of(igp, segment.info.routerId);
  return Cspf::Destination::of(segment.key().prefix);
}

Cspf::PathConstraint CspfPrefixSegmentRequestSm::buildPathConstraint(const Segment& segment, Mode mode) {
  TRACE_HANDLER("prefix : {}, algo : {}", segment.key().prefix, segment.key().algorithm);
  const auto route = srMemtabStatus_->route(segment.key());
  if (!route) {
    TRACE_DECISION("No route");
    return {};
  }
  const Memtab::Fib::Fec* fec = findFec(segment.key(), route->fecId);
  if (!fec) {
    TRACE_DECISION("No FEC");
    return {};
  }
  // A FEC with two next hops gets no request in either mode, and neither does one with none. Past
  // this check, via[0] exists and is the whole way of the segment.
  if (fec->via.size() != 1) {
    TRACE_DECISION("ECMP FEC");
    return {};
  }
  const Cspf::TopoId topoId = getTopoId(route->routeType, segment.info.routerId.lblSpaceValue, route->topoWord);
  if (!topoId) return {};
  return fillPathConstraint(segment, mode, {.nextHop = fec->via[0].hop, .intf = fec->via[0].intf}, topoId);
}

Cspf::PathConstraint CspfPrefixSegmentRequestSm::fillPathConstraint(const Segment& segment, Mode mode,
                                                                    const Mpls::FibVia& via,
                                                                    const Cspf::TopoId& topoId) {
  // Both modes start from the algorithm's constraint and add just what to avoid.
  auto constraint = algorithmConstraint(segment, topoId);
  if (!constraint) return {};
  if (mode == Mode::link) {
    TRACE_DECISION("Building PathConstraint with excludeIntf {}", via.intf);
    constraint->excludeIntf = via.intf;
    return *constraint;
  }
  // Next hops are addresses, while the service knows nodes by router ID. Without a mapping, the
  // node request is withdrawn.
  const Mpls::RouterId router = findRouter(segment.key(), via);
  if (!router) {
    TRACE_DECISION("No IP-system ID mapping for nexthop {}", via.nextHop);
    return {};
  }
  // The interface goes along with the node, so a node request also names the link that leads
  // there.
  constraint->excludeNode = {Cspf::NodeId::of(topoId.igpSource, router), via.intf};
  TRACE_DECISION("Building PathConstraint with excludeNode {} intf: {}", constraint->excludeNode.nodeId, via.intf);
  return *constraint;
}

// The constraint on all paths of the segment's algorithm; none while the IGP hasn't published it for a flexible
// algorithm.
std::optional<Cspf::PathConstraint> CspfPrefixSegmentRequestSm::algorithmConstraint(const Segment& segment,
                                                                                    const Cspf::TopoId& topoId) const {
  const uint8_t algo = segment.key().algorithm;
  // Algorithm 0 has no published constraint, so the topology alone makes one.
  if (!algo) return Cspf::PathConstraint{.topoId = topoId, .requestType = Cspf::PathConstraint::kRepairPath};
  // For OSPF, TopoId::level has the route's topoWord, which is no level.
  const uint8_t level = topoId.igpSource == IgpSource::isis ? static_cast<uint8_t>(topoId.level) : segment.info.level;
  auto stored = srMemtabStatus_->flexAlgoConstraintFind({level, algo, static_cast<uint16_t>(topoId.instance)});
  if (!stored) return std::nullopt;
  // The algorithm is written into the constraint itself, which keeps requests of two algorithms
  // apart even where the rest is equal.
  stored->constraint.algo = algo;
  return stored->constraint;
}

void CspfPrefixSegmentRequestSm::trace(Cause cause, const Key& key) const {
  if (cause == Cause::fecChange)
    TRACE_DECISION("FEC for prefix {} underwent a change", key.prefix);
  else
    TRACE_DECISION("{}: Constraint to be updated for prefix segment key SID: {}, add to review queue", af_, key.prefix);
}

// For a deletion the content is read too, so the request must still hold it when this is called.
void CspfPrefixSegmentRequestSm::trace(Outcome outcome, const Key& key, const TiLfaDedupPathKey& request) const {
  if (outcome == Outcome::kept)
    TRACE_DECISION("{}: PathKey for {} exists with same constraint and ID {}, nothing to do", af_, key.prefix,
                   request.id());
  else if (outcome == Outcome::added)
    TRACE_DECISION("{}: protecting destination {} with ID {}", af_, request.content().dst, request.id());
  else
    TRACE_DECISION("{}: Deleting protection for destination {} with ID {}", af_, request.content().dst, request.id());
}

void CspfPrefixSegmentRequestSm::traceProcessed(uint32_t segments) const {
  TRACE_DECISION("{}: Processed {} prefixes on the review queue in this walk", af_, segments);
}

}  // namespace MplsAgent::TiLfa
