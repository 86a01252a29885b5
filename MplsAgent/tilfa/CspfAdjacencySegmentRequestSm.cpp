/*
 * Decides which adjacency segments need a repair path and keeps their requests for path
 * computation up to date. Changes of segments and of router IDs lead to handleAdjacencySegment(),
 * which only queues the key. addOrDeletePathConfig() then reads the segment afresh and, for each
 * protection mode, makes or withdraws a request. A request consists of a destination and a
 * constraint that names what the path must avoid; where no constraint can be built, the request is
 * withdrawn rather than left as it was.
 */
#include "MplsAgent/tilfa/CspfAdjacencySegmentRequestSm.h"

#include "MplsAgent/tilfa/Topologies.h"
#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfRequestSm");

namespace MplsAgent::TiLfa {

using SrStatus = Mpls::SegmentRouting::Status;

// Handles each change of one of these attributes, or of a member of one.
template <class... Attribute>
void CspfAdjacencySegmentRequestSm::watchSegments() {
  // The trailing pack takes whatever a watch passes besides the key, so one handler fits both
  // plain attributes and collections.
  const auto handle = [this](const Key& key, const auto&...) { handleAdjacencySegment(key); };
  (watch<SrStatus::adjacencySegmentAttr, Attribute>(srCorestoreStatus_, handle), ...);
}

CspfAdjacencySegmentRequestSm::CspfAdjacencySegmentRequestSm(const Ptr<Zok::TaskScheduler>& scheduler,
                                                             Zonet::AddressFamily af,
                                                             const Ptr<const SrIgpContext>& srIgpCtx,
                                                             Ptr<AdjSegmentKeyPathKeyMapper> mapper,
                                                             Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable)
    : SegmentRequestSm(scheduler, stringValue(af) + "AdjacencySegmentRequestSm", af, srIgpCtx, std::move(mapper),
                       std::move(tiLfaDedupPathKeyTable)),
      srCorestoreStatus_(srIgpCtx->srCorestoreStatus()) {
  watch<SrStatus::adjacencySegmentAttr>(srCorestoreStatus_, [this](const Key& key) { handleAdjacencySegment(key); });
  // These are the attributes that the protection check and the building of a request read. If
  // either comes to read another one, it needs a watch here, or its changes will leave requests
  // outdated.
  watchSegments<Segment::nexthopAttr, Segment::flagsAttr, Segment::levelAttr, Segment::rtridAttr, Segment::ngbRtridAttr,
                Segment::fecIdAttr, Segment::protectionModeAttr, Segment::protectionSrlgAttr,
                Segment::initializedAttr>();
  // The ids say which segments are this router's own.
  watch<SrStatus::routerIdAttr>(srCorestoreStatus_, [this](const Mpls::RouterId&) { handleAllSegments(); });
}

void CspfAdjacencySegmentRequestSm::handleInitialized() {
  TRACE_HANDLER();
  TRACE_DECISION("{}: Process all adjacency segments to add to the review queue", af_);
  handleAllSegments();
}

// A new router ID can change the result of isOwn() for any segment, and with it both the need for
// protection and the destination of the path. That is why a change of the IDs leads to a walk over
// all segments.
void CspfAdjacencySegmentRequestSm::handleAllSegments() {
  walks_.addOnce(srCorestoreStatus_->adjacencySegment(),
                 [this](const Segment& segment) { handleAdjacencySegment(segment.key()); });
}

void CspfAdjacencySegmentRequestSm::handleAdjacencySegment(const Key& key) {
  if (key.af() != af_) return;
  TRACE_HANDLER("SID: {}, isValue: {}", key.sid.number, key.sid.isValue);
  // A deleted segment arrives here as null and counts as not needing protection. Such a key is
  // queued only if it still has requests, as there is nothing to withdraw otherwise.
  if (adjacencySegmentNeedsProtection(srCorestoreStatus_->adjacencySegment(key))) {
    TRACE_DECISION(
        "{}Adjacency segment need protection, adding adjacency segment key SID: {}, isValue: {} to review queue", af_,
        key.sid.number, key.sid.isValue);
    queue(key);
  } else if (queueIfRequested(key)) {
    TRACE_DECISION("{}PathConfig to be deleted for adjacency segment key SID: {}, isValue: {}, add to review queue",
                   af_, key.sid.number, key.sid.isValue);
  }
}

bool CspfAdjacencySegmentRequestSm::adjacencySegmentNeedsProtection(const Ptr<const Segment>& segment) const {
  if (!segment || !segment->initialized()) return false;
  // Holds the first reason that applies. A segment of this router passes with a local or a global
  // SID, but one of another router only with a global SID, because a local one has a meaning only
  // on the router that assigned it.
  const char* whyNot = nullptr;
  if (segment->protectionMode() == Mode::none)
    whyNot = " doesn't need protection, skip";
  else if (!segment->ngbRtrids())
    whyNot = " has no neighbors, skip";
  else if (!segment->flags().backup)
    whyNot = " does not have the B-flag set, skip";
  else if (!isOwn(*segment) && segment->flags().isLocal)
    whyNot = " is not a remote global adjacency segment, skip ";
  else if (!getAdjacencyTopoId(segment->level(), 0))
    whyNot = " is not on either level-1 or level-2, skip";
  const auto& sid = segment->key().sid;
  if (whyNot) TRACE_DECISION("Adjacency segment SID:{}, isValue: {}{}", sid.number, sid.isValue, whyNot);
  return !whyNot;
}

void CspfAdjacencySegmentRequestSm::addOrDeletePathConfig(const Key& key) {
  TRACE_HANDLER("SID: {}, isValue: {}", key.sid.number, key.sid.isValue);
  const Ptr<const Segment> segment = srCorestoreStatus_->adjacencySegment(key);
  // Checked again because the segment may have changed or gone since its key was queued.
  if (!adjacencySegmentNeedsProtection(segment)) {
    deletePathConfig(key, Mode::node);
    deletePathConfig(key, Mode::link);
  } else if (segment->protectionMode() == Mode::link) {
    // Withdraws the request that is left if the segment asked for node protection before.
    deletePathConfig(key, Mode::node);
    addPathConfig(*segment, Mode::link);
  } else {
    // Node protection also requests the link-protecting path, which AdjSegmentRepairViaUpdateSm
    // falls back on when it finds no usable node-protecting repair.
    addPathConfig(*segment, Mode::node);
    addPathConfig(*segment, Mode::link);
  }
}

void CspfAdjacencySegmentRequestSm::addPathConfig(const Segment& segment, Mode mode) {
  const Key& key = segment.key();
  TRACE_HANDLER("SID: {}, isValue: {} Protection mode: {} adjSegLevel: {}", key.sid.number, key.sid.isValue, mode,
                segment.level());
  Cspf::PathConstraint constraint = buildPathConstraint(segment, mode);
  // A segment of this router with several neighbours has no single router at which the repair
  // could end. Returning without the deletion would keep an earlier request alive with a
  // constraint that no longer holds.
  if (!constraint || (isOwn(segment) && segment.ngbRtrids() != 1)) return deletePathConfig(key, mode);
  addSrlgSettings(constraint, segment.protectionSrlg());
  // For this router's own segment to R2 the path ends at R2, beyond the failed link. For a segment
  // from R3 to R4 it ends at R3, which then forwards over the segment itself.
  const Mpls::RouterId destination = isOwn(segment) ? segment.firstNgbRtrid() : segment.rtrid();
  requestIs(key, mode, {Cspf::Destination::of(destination.isisSystemId()), constraint});
}

void CspfAdjacencySegmentRequestSm::deletePathConfig(const Key& key, Mode mode) {
  TRACE_HANDLER("SID: {}, isValue: {} Protection mode: {}", key.sid.number, key.sid.isValue, mode);
  // An empty request stands for none, so adding and withdrawing go through the same call.
  requestIs(key, mode, {});
}

Cspf::PathConstraint CspfAdjacencySegmentRequestSm::buildPathConstraint(const Segment& segment, Mode mode) {
  TRACE_HANDLER("SID: {} isValue: {}", segment.key().sid.number, segment.key().sid.isValue);
  const Mpls::FibVia via = getAdjSegProtectedVia(segment);
  // The next hop that is assumed to fail. For a segment of another router this is the way towards
  // it, not the link that the segment stands for.
  if (!via) {
    TRACE_DECISION("No Protected Via for {}", af_);
    return {};
  }
  Cspf::PathConstraint constraint{.topoId = getAdjacencyTopoId(segment.level(), segment.rtrid().lblSpaceValue),
                                  .requestType = Cspf::PathConstraint::kRepairPath};
  // Link protection avoids just the interface, so the path may still run through the neighbour
  // over another link. Node protection avoids the neighbour as well.
  if (mode == Mode::link) {
    TRACE_DECISION("Building constraint for {} with exclude intf: {}", af_, via.intf);
    constraint.excludeIntf = via.intf;
    return constraint;
  }
  const Mpls::RouterId router = findRouter(segment.key(), via);
  if (!router) {
    TRACE_DECISION(" Interface IP - router ID mapping doesn't exist for {}", via.nextHop);
    // Only the node-protecting request is lost here; the link-protecting one needs no router ID
    // and stays.
    return {};
  }
  constraint.excludeNode = {Cspf::NodeId::of(router.isisSystemId()), via.intf};
  TRACE_DECISION("Building constraint for {} with exclude node: {} intf: {}", af_, constraint.excludeNode.nodeId,
                 via.intf);
  return constraint;
}

// The segment's only next hop; none when it has several. Where the segment names an adjacency of the FIB, the next hops
// of that count, not those that the segment lists.
Mpls::FibVia CspfAdjacencySegmentRequestSm::getAdjSegProtectedVia(const Segment& segment) {
  if (segment.fecId()) {
    const Memtab::Fib::Fec* fec = findFec(segment.key(), segment.fecId());
    // A FEC with two vias is treated like a missing one: there is no single interface or node to
    // exclude.
    if (fec && fec->via.size() == 1) return {.nextHop = fec->via[0].hop, .intf = fec->via[0].intf};
    if (fec)
      TRACE_DECISION("ECMP FEC for adj seg");
    else
      TRACE_DECISION("No FEC for adj seg");
    // Doesn't fall back on the next hops that the segment lists. The empty via gives an empty
    // constraint, so addPathConfig() withdraws the request.
    return {};
  }
  // The count is checked first, so begin() points to a next hop.
  if (segment.nexthops() == 1) return *segment.nexthop().begin();
  const auto& sid = segment.key().sid;
  TRACE_DECISION("No Protected Via for{} adj seg SID: {}, isValue: {} has ECMP nHs", af_, sid.number, sid.isValue);
  return {};
}

void CspfAdjacencySegmentRequestSm::trace(Cause cause, const Key& key) const {
  if (cause == Cause::fecChange)
    TRACE_DECISION("{}FEC for Adjacency segment key SID:  {}, isValue: {} underwent a change", af_, key.sid.number,
                   key.sid.isValue);
  else
    TRACE_DECISION("{}: Constraint to be updated for adjacency segment key SID: {}, isValue: {}, add to review queue",
                   af_, key.sid.number, key.sid.isValue);
}

// Any outcome other than kept or added is traced as a deletion, so a new one needs its own branch.
void CspfAdjacencySegmentRequestSm::trace(Outcome outcome, const Key&, const TiLfaDedupPathKey& request) const {
  const Cspf::Destination& dst = request.content().dst;
  if (outcome == Outcome::kept)
    TRACE_DECISION("{}: PathKey exists with same constraint and ID {}", af_, request.id());
  else if (outcome == Outcome::added)
    TRACE_DECISION("{}: Adding adj-seg path config with destination {}and ID {}", af_, dst, request.id());
  else
    TRACE_DECISION("{}: Deleting adjacency segment with destination {} ID: {}", af_, dst, request.id());
}

void CspfAdjacencySegmentRequestSm::traceProcessed(uint32_t segments) const {
  TRACE_DECISION("{}: Processed {} adjacency segments on the review queue in this walk", af_, segments);
}

}  // namespace MplsAgent::TiLfa
