/*
 * Builds the vias of an adjacency segment, one next hop at a time. Both public functions apply the
 * same rule and differ only in where the next hops come from. Besides the vias, the rule gathers
 * whether the label stays the same over all next hops, and which next hops need another look when
 * their router becomes known or changes.
 */
#include "MplsAgent/sr/AdjacencyVias.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("SrAdjacencyLfibGenSm");

using Mpls::SegmentRouting::AdjacencySegment;
using Zonet::MplsLabel;
using Zonet::MplsLabelAction;

Mpls::Via buildVia(const Mpls::FibVia& nextHop, MplsLabelAction action, MplsLabel label) {
  return {.nextHop = nextHop.nextHop,
          .labelAction = action,
          .labelStack = {label},
          .intf = nextHop.intf,
          .payloadType = Mpls::PayloadType::automatic,
          .fibViaFlag = nextHop.flag,
          .code = Mpls::Via::kLabelRouteCode};
}

// Turns the next hops of one segment into vias.
struct NextHopRule {
  void apply(const Mpls::FibVia& nextHop, AdjacencyVias& vias) const {
    // The owner's vias depend on no neighbour's label, so uniform and dependsOn stay untouched.
    if (corestoreStatus.isSelfOriginated(segment))
      return vias.viaSet.viaIs(buildVia(nextHop, MplsLabelAction::pop, MplsLabel::implicitNull));
    const Mpls::RouterId neighbour = corestoreStatus.routerIdFromVia(nextHop);
    const bool global = !segment.flags().isLocal;
    // An index needs the neighbour's SRGB. A global label value only needs the neighbour to be
    // known, so it is listed just while it isn't. The next hop is listed even if it gets no via
    // below.
    if (!sid.isValue || (global && !neighbour)) vias.dependsOn.push_back(nextHop.nextHop);
    const MplsLabel label = !global || validGlobalAdjSid(neighbour) ? labelAt(neighbour) : MplsLabel();
    // With own label 100005, a neighbour that uses 100005 keeps this true, and one that uses
    // 200005 makes it false for good. So does a next hop without a label, which is left out.
    vias.uniform = vias.uniform && label && label == ownLabel;
    if (label) vias.viaSet.viaIs(buildVia(nextHop, MplsLabelAction::swap, label));
  }

  bool validGlobalAdjSid(const Mpls::RouterId& neighbour) const {
    TRACE_HANDLER(sid.number);
    if (!ownLabel) TRACE_DECISION("SRGB not available");
    if (!neighbour) TRACE_DECISION("Peer SystemId is not available for label: {}", ownLabel);
    return ownLabel && neighbour;
  }

  // "No label" when the neighbour has none for the segment.
  MplsLabel labelAt(const Mpls::RouterId& neighbour) const {
    // A label value isn't looked up in the neighbour's SRGB, so the label stays as it is.
    if (sid.isValue) return ownLabel;
    const auto block = memtabStatus.globalBlockFind(neighbour);
    if (!block) {
      TRACE_DECISION("Nexthop doesn't support SR: {}", neighbour);
      return {};
    }
    const MplsLabel label = block->mplsLabel(sid);
    if (!label) TRACE_DECISION("Index out of range ({})", neighbour);
    return label;
  }

  const Mpls::SegmentRouting::Status& corestoreStatus;
  const Memtab::SegmentRouting::Status& memtabStatus;
  const AdjacencySegment& segment;
  // This and ownLabel are computed from the members above, so they have to stay below them.
  const Mpls::SegmentRouting::SegmentIdentifier sid = segment.key().sid;
  const MplsLabel ownLabel = corestoreStatus.srgb().label(sid);
};

}  // namespace

// Without next hops the via set is empty but uniform is still true, so callers must check viaSet
// first.
AdjacencyVias buildMplsViaSetFromFec(const Mpls::SegmentRouting::Status& corestoreStatus,
                                     const Memtab::SegmentRouting::Status& memtabStatus,
                                     const AdjacencySegment& segment, const Memtab::Fib::Fec& fec) {
  TRACE_HANDLER(segment.key().sid.number);
  const NextHopRule rule{corestoreStatus, memtabStatus, segment};
  AdjacencyVias vias;
  for (const Memtab::Fib::Via& via : fec.via) rule.apply(via.fibVia(), vias);
  return vias;
}

// Serves segments that have no FEC id.
AdjacencyVias buildMplsViaSetFromNexthops(const Mpls::SegmentRouting::Status& corestoreStatus,
                                          const Memtab::SegmentRouting::Status& memtabStatus,
                                          const AdjacencySegment& segment) {
  TRACE_HANDLER(segment.key().sid.number);
  const NextHopRule rule{corestoreStatus, memtabStatus, segment};
  AdjacencyVias vias;
  for (const Mpls::FibVia& nextHop : segment.nexthop()) rule.apply(nextHop, vias);
  return vias;
}

}  // namespace MplsAgent
