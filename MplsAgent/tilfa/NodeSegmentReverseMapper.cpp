/*
 * Keeps, per algorithm, a map from a router to the prefixes of its node segments, the reverse of
 * the segment tables, for one address family. Start-up and table changes both go through
 * doUpdateRouterToNodeSegmentMap(), which compares the segment as it is now with the originator
 * remembered in prefixToOriginatorCache_ and moves the prefix if they differ.
 */
#include "MplsAgent/tilfa/NodeSegmentReverseMapper.h"

#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Memtab::SegmentRouting::PrefixSegments;

NodeSegmentReverseMapper::NodeSegmentReverseMapper(Zonet::AddressFamily af,
                                                   Ptr<const Memtab::SegmentRouting::Status> srStatus,
                                                   Ptr<RouterToNodeSegmentMapPerAlgo> routerToNodeSegmentMapPerAlgo)
    : af_(af), segments_(srStatus), output_(std::move(routerToNodeSegmentMapPerAlgo)) {
  PrefixSegments::tables([&]<class Table>() {
    watch<Table>(srStatus,
                 [this](const typename Table::Key& key) { doUpdateRouterToNodeSegmentMap(PrefixAlgoKey::of(key)); });
  });
}

void NodeSegmentReverseMapper::handleInitialized() {
  TRACE_HANDLER(af_);
  // Must come before the loop: later updates withdraw only what the cache knows, so an entry left
  // over in the output would stay.
  doCleanup();
  TRACE_DECISION("{}: Iterating over prefix segments to build the prefix to originator map", af_);
  for (const auto& segment : segments_) doUpdateRouterToNodeSegmentMap(segment.key());
}

void NodeSegmentReverseMapper::doCleanup() {
  TRACE_DECISION("{} Cleaning up the routerToNodeSegment map", af_);
  output_->routerToNodeSegmentMapDelAll();
}

void NodeSegmentReverseMapper::doUpdateRouterToNodeSegmentMap(const PrefixAlgoKey& key) {
  if (key.prefix.af() != af_) {
    TRACE_DECISION("Skipping prefix {}: address family mismatch", key.prefix);
    return;
  }
  const auto* segment = segments_.find(key);
  const bool isNodeSegment = segment && segment->isNode() && !segment->isAnycast();
  // An empty originator stands for a segment that is gone, is anycast or is not a node segment, so
  // all of these end in a plain withdrawal.
  const Mpls::RouterId originator = isNodeSegment ? segment->routerId : Mpls::RouterId();

  if (const auto* filed = prefixToOriginatorCache_.find(key)) {
    if (filed->value == originator) return;
    // The old originator has to come from the cache, as the segment may be gone or name another
    // router by now. If a prefix moves from router A to B, it is withdrawn under A here and filed
    // under B below.
    withdraw(key, prefixToOriginatorCache_.take(key)->value);
  }
  if (!originator) return;
  prefixToOriginatorCache_.insert({key, originator});
  TRACE_DECISION("{}, adding prefix in routerToNodeSegmentMap {}, algo: {}", af_, key.prefix, key.algorithm);
  output_->routerToNodeSegmentMapIs(key.algorithm)->prefixMapIs(originator)->prefixIs(key.prefix);
}

void NodeSegmentReverseMapper::withdraw(const PrefixAlgoKey& key, const Mpls::RouterId& originator) {
  const auto routers = output_->routerToNodeSegmentMap(key.algorithm);
  const auto nodeSegments = routers->prefixMap(originator);
  nodeSegments->prefixDel(key.prefix);
  // Removes emptied maps from the inside out, so a router or algorithm whose last prefix goes
  // leaves no empty entry behind.
  if (!nodeSegments->prefixs()) routers->prefixMapDel(originator);
  if (!routers->prefixMaps()) output_->routerToNodeSegmentMapDel(key.algorithm);
}

}  // namespace MplsAgent::TiLfa
