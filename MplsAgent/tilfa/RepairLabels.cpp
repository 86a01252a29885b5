#include "MplsAgent/tilfa/RepairLabels.h"

#include <algorithm>

#include "MplsAgent/tilfa/RepairPath.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Cspf::Lfa::PqInfo;
using Memtab::SegmentRouting::AdjacencySegment;
using Memtab::SegmentRouting::AdjacencySegmentKey;
using Mpls::RouterId;
using Mpls::SegmentRouting::SegmentIdentifier;
using Zonet::BoundedMplsLabelStack;
using Zonet::MplsLabel;

namespace {

// From one router of a repair path to the next.
struct Hop {
  Cspf::Lfa::PqIdx pqIdx;
  SrcDstTuple routers;
  ProtoLinkKey link;
  bool perLink;       // the segment must lead over this link and no other
  RouterId firstHop;  // set only where a global segment may replace the P node's label
};

struct HopLabel {
  MplsLabel label;
  bool forFirstHop = false;  // it is from the first hop's SRGB, and so needs no label above it
};

// "3,16005", from the top down.
std::string cliShowString(const BoundedMplsLabelStack& stack) {
  std::string text;
  for (uint32_t i = stack.size(); i-- > 0;) text += std::to_string(stack[i].value()) + (i ? "," : "");
  return text;
}

MplsLabel getPNodeLabel(const RepairLabels& in, const RouterId& pNode, const RouterId& firstHop, uint8_t algo) {
  const auto nodeSegments = in.routerToNodeSegmentMapPerAlgo->nodeSegments(algo, pNode);
  if (!nodeSegments) {
    TRACE_DECISION("{} No node segment exists for P-node {} algo {}", in.af, pNode, algo);
    return {};
  }
  const auto table = in.plbtColl->bindingTable(firstHop);
  if (!table) {
    TRACE_DECISION("{}No peer label binding table exists for peer {}", in.af, firstHop);
    return {};
  }
  const auto binding = table->binding(Mpls::SegmentRouting::buildFec({nodeSegments->firstPrefix(), algo}));
  const MplsLabel label = binding && binding->mplsLss() ? binding->mplsLs()[0].top() : MplsLabel();
  if (!label)
    TRACE_DECISION("{}No binding exists for {} for algo {} in {} peer-label binding table", in.af, pNode, algo,
                   firstHop);
  return label;
}

// Whether the result has a link for this hop, and that link joins the hop's routers.
bool isLinked(const PqInfo& result, uint32_t i) {
  const auto routerOf = [&](const Cspf::IgpRouterId& vertex) {
    return getMplsRouterId(vertex, static_cast<uint16_t>(result.topoId.instance));
  };
  const RouterId src = routerAt(result, i), dst = routerAt(result, i + 1);
  const char* unmet = i >= result.link.size()                                      ? "a link for each hop"
                      : !src || src != routerOf(result.link[i].source)             ? "src == src_"
                      : !dst || dst != routerOf(getNbrFromLinkKey(result.link[i])) ? "dst == dst_"
                                                                                   : nullptr;
  if (unmet) TRACE_AT(1, "PqIdx {}, hop {}: expected {}", result.pqIdx, i, unmet);
  return !unmet;
}

bool crossesOnly(const AdjSegmentConnectorMapV2& map, const AdjacencySegmentKey& key, const ProtoLinkKey& link) {
  bool crosses = false;
  for (const auto& connector : map.cache(key)) {
    if (connector.hop.protoId != link.protoId) continue;
    if (connector.hop != link) return false;
    crosses = true;
  }
  return crosses;
}

// No label when the segment is of no use for the hop.
HopLabel getAdjSidLabel(const RepairLabels& in, const Hop& hop, const SegmentIdentifier& sid) {
  const auto& [src, dst] = hop.routers;
  const uint32_t linkId = getLinkIdFromLinkKey(hop.link.link);
  const AdjacencySegment* segment = in.srStatus->adjSegment(in.af, {sid, src});
  if (!segment) {
    TRACE_DECISION("{}: Adjacency segment {} connecting {} and {} linkId {} not present in Memtab for PqIdx {}", in.af,
                   sid, src, dst, linkId, hop.pqIdx);
    return {};
  }
  if (hop.perLink && !crossesOnly(*in.adjSegmentConnectorMapV2, segment->key(), hop.link)) {
    TRACE_DECISION("{}: Adjacency segment {} connecting {} and {} linkId {} is not unique{}", in.af, sid, src, dst,
                   linkId, hop.pqIdx);
    return {};
  }
  const bool forFirstHop = hop.firstHop && !segment->isLocal();
  const auto srgb = in.srStatus->globalBlockFind(forFirstHop ? hop.firstHop : src);
  if (forFirstHop && !srgb) {
    TRACE_DECISION("{}: the first hop router {} does not have an SRGB when computing repair labels for PqIdx {}", in.af,
                   hop.firstHop, hop.pqIdx);
    return {};
  }
  const Mpls::LabelRange range = srgb ? srgb->labelRange : Mpls::LabelRange();
  const MplsLabel label = range.label(sid);
  if (!label)
    TRACE_DECISION("{}Cannot compute a valid label for adjacency segment {} from label range {} for PqIdx {}", in.af,
                   sid, range, hop.pqIdx);
  return {label, forFirstHop};
}

// The label of the first adjacency segment that is of use for the hop.
HopLabel getHopLabel(const RepairLabels& in, const Hop& hop) {
  const AdjSegmentList* candidates =
      hop.perLink ? in.adjSegmentConnectorMapV2->mapFind(hop.link) : in.adjSegmentConnectorMap->mapFind(hop.routers);
  if (!candidates) {
    TRACE_DECISION("{} No adjacency segment", in.af);
    return {};
  }
  for (const AdjSegmentEntry& entry : *candidates)
    if (const HopLabel found = getAdjSidLabel(in, hop, entry.sid); found.label) return found;
  TRACE_DECISION("{}: No eligible adj segment", in.af);
  return {};
}

// Adds the label for the hop from position i of the path. False when there is none, or no room for it.
bool prependConnectingAdjSidLabel(const RepairLabels& in, const PqInfo& result, uint32_t i, const RouterId& firstHop,
                                  BoundedMplsLabelStack& stack, uint8_t algo) {
  if (!isLinked(result, i)) return false;
  const bool isis = result.topoId.igpSource == Cspf::IgpSource::isis;
  // A global adjacency segment takes the packet to its owner, the P node, on the shortest path of algorithm 0. For a
  // flexible algorithm that won't do, as this path may run into the failure, unless the first hop is the P node itself.
  const bool firstHopLeadsThere = i == 0 && (algo == 0 || routerAt(result, 0) == firstHop);
  const Hop hop{.pqIdx = result.pqIdx,
                .routers = {routerAt(result, i), routerAt(result, i + 1)},
                .link = {static_cast<uint16_t>(isis ? result.topoId.level : 0), result.link[i]},
                .perLink = in.adjSegmentConnectorMapV2 && algo != 0 && isis,
                .firstHop = firstHopLeadsThere ? firstHop : RouterId()};
  TRACE_HANDLER("Processing src: {}, dst: {}, linkId: {}, protoId: {}", hop.routers.src, hop.routers.dst,
                getLinkIdFromLinkKey(hop.link.link), hop.link.protoId);

  const auto [label, forFirstHop] = getHopLabel(in, hop);
  if (!label) return false;
  if (forFirstHop) {
    TRACE_DECISION("{} Inserting {} at index 0 in the repair label stack for PqIdx {}", in.af, label, result.pqIdx);
    stack = {label};
    return true;
  }
  TRACE_DECISION("{} Prepending {} to the repair label stack for PqIdx{}", in.af, label, result.pqIdx);
  return stack.prepend(label);
}

}  // namespace

RouterId RepairLabels::getFirstHopRouter(const PqInfo& result) const {
  return srCorestoreStatus->routerIdFromVia({.nextHop = result.nextHop, .intf = result.nextHopIntf});
}

BoundedMplsLabelStack RepairLabels::getRepairLabelStack(const PqInfo& result, uint8_t algo) const {
  TRACE_HANDLER(result.pqIdx);
  if (result.path.empty()) {
    TRACE_DECISION("{}: Path array empty", af);
    return {};
  }
  const RouterId firstHop = getFirstHopRouter(result), pNode = pNodeOf(result);
  if (!firstHop) {
    TRACE_DECISION("No intf-IP to router ID mapping found for {}", result.nextHop);
    return {};
  }

  BoundedMplsLabelStack stack;
  if (pNode != firstHop) {
    const MplsLabel label = getPNodeLabel(*this, pNode, firstHop, algo);
    if (!label) return {};
    stack = {label};
  }
  if (result.path.size() == 1) {
    if (pNode == firstHop) {
      stack = {MplsLabel::implicitNull};
      TRACE_DECISION("{}PQ-node is a first-hop router on post-convergence path", af);
    } else {
      TRACE_DECISION("{}PQ-node is not the first-hop router on post-convergence path", af);
    }
    TRACE_DECISION("{}Repair label stack: {}", af, cliShowString(stack));
  }
  for (uint32_t i = 0; i + 1 < result.path.size(); ++i) {
    if (prependConnectingAdjSidLabel(*this, result, i, firstHop, stack, algo)) continue;
    TRACE_DECISION("{}: Cannot compute a connecting label for {} and {} when computing repair labels", af,
                   routerAt(result, i), routerAt(result, i + 1));
    return {};
  }
  return stack;
}

}  // namespace MplsAgent::TiLfa
