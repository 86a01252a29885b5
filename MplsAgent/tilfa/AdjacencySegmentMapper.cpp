/*
 * Keeps the connector lists in step with the adjacency segments of one address family. The first
 * walk and later changes all end in manageAdjSegment(), which takes out what the segment added
 * before, works out what it adds now, and writes back the lists of the hops concerned. What it
 * added before comes from the cache, since the segment itself has by then changed or gone. The two
 * connect() overloads decide what a segment adds, by router pair or by link.
 */
#include "MplsAgent/tilfa/AdjacencySegmentMapper.h"

#include <algorithm>
#include <map>

#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Memtab::SegmentRouting::AdjacencySegment;
using Memtab::SegmentRouting::AdjacencySegmentKey;
using Memtab::SegmentRouting::AdjSegmentNbr;
using Memtab::SegmentRouting::Status;
using Mpls::SegmentRouting::kLevel1;
using Mpls::SegmentRouting::kLevel2;
using Zonet::AddressFamily;

namespace {

bool hasOneNeighbour(const AdjacencySegment& segment) {
  // The test for an empty list also protects connect(), which takes the minimum of the neighbours
  // and needs at least one.
  return !segment.nbr.empty() && std::ranges::all_of(segment.nbr, [&](const AdjSegmentNbr& nbr) {
    return nbr.routerId == segment.nbr[0].routerId;
  });
}

AdjSegmentEntry entryOf(const AdjacencySegmentKey& key, const AdjSegmentNbr& nbr) {
  return {.isLocal = key.sid.isValue, .metric = nbr.metric, .sid = key.sid};
}

void connect(const AdjacencySegment& segment, AdjSegmentConnectorMap::Connectors& connectors) {
  // On a tie the first neighbour wins: metrics 30, 10, 10 give the second one.
  const AdjSegmentNbr& best = *std::ranges::min_element(segment.nbr, {}, &AdjSegmentNbr::metric);
  connectors.push_back({{segment.key().routerId, best.routerId}, entryOf(segment.key(), best)});
}

void connect(const AdjacencySegment& segment, AdjSegmentConnectorMapV2::Connectors& connectors) {
  const bool isis = segment.key().routerId.protocol == Mpls::Protocol::isis;
  for (const AdjSegmentNbr& nbr : segment.nbr) {
    // Links with an unexpected protoId are left out, so a segment that has neighbours may still
    // add nothing.
    if (isis ? nbr.protoId != kLevel1 && nbr.protoId != kLevel2 : nbr.protoId != 0) continue;
    Cspf::LinkKey link = nbr.link;
    // The link is part of the key of a list, so a leftover lastRouterId would split one hop over
    // several lists. On a LAN, where one link reaches several routers, the neighbour's system ID
    // keeps them apart.
    link.lastRouterId = {};
    if (link.linkType == Cspf::LinkKey::kLan) link.lastRouterId = Cspf::IgpRouterId::of(nbr.routerId.isisSystemId());
    connectors.push_back({{nbr.protoId, link}, entryOf(segment.key(), nbr)});
  }
}

void traceChange(AddressFamily af, bool added, const SrcDstTuple& hop, const AdjSegmentEntry& entry) {
  if (added)
    TRACE_DECISION("{} Adding with metric: {} for {}, {} to connector map", af, entry.metric, hop.src, hop.dst);
  else
    TRACE_DECISION("{} Delete with metric: {} for {}, {} from connector map", af, entry.metric, hop.src, hop.dst);
}

void traceChange(AddressFamily af, bool added, const ProtoLinkKey& hop, const AdjSegmentEntry& entry) {
  const Cspf::IgpRouterId &src = hop.link.source, &dst = getNbrFromLinkKey(hop.link);
  const uint32_t linkId = getLinkIdFromLinkKey(hop.link);
  if (added)
    TRACE_DECISION("{} Adding sid: {} for {}, {}, {} to connector map", af, entry.sid.number, src, dst, linkId);
  else
    TRACE_DECISION("{} Delete sid: {} for {}, {}, {} from connector map", af, entry.sid.number, src, dst, linkId);
}

}  // namespace

template <class Hop>
ConnectorMapper<Hop>::ConnectorMapper(AddressFamily af, Ptr<const Status> srStatus, Ptr<ConnectorMap<Hop>> connectorMap)
    : af_(af), srStatus_(std::move(srStatus)), connectorMap_(std::move(connectorMap)) {
  Status::adjSegmentTable(af_, [this]<class Table>() {
    watch<Table>(srStatus_, [this](const AdjacencySegmentKey& key) { manageAdjSegment(key); });
  });
}

template <class Hop>
void ConnectorMapper<Hop>::handleInitialized() {
  TRACE_HANDLER(af_);
  Status::adjSegmentTable(af_, [this]<class Table>() {
    for (const AdjacencySegment& segment : Table::of(*srStatus_)) manageAdjSegment(segment.key());
  });
}

template <class Hop>
void ConnectorMapper<Hop>::manageAdjSegment(const AdjacencySegmentKey& key) {
  // The entry comes back below only if the segment still adds something, so the cache holds no
  // empty record.
  const auto before = connectorMap_->cacheDel(key);
  typename ConnectorMap<Hop>::Connectors now;
  const AdjacencySegment* segment = srStatus_->adjSegment(af_, key);
  if (segment && hasOneNeighbour(*segment)) connect(*segment, now);
  if (!now.empty()) connectorMap_->cacheIs(key, now);

  std::map<Hop, AdjSegmentList> lists;
  const auto listOf = [&](const Hop& hop) -> AdjSegmentList& {
    // Loads a list on first use only; later calls for the hop get the same working copy with the
    // edits made so far.
    return lists.try_emplace(hop, connectorMap_->map(hop)).first->second;
  };
  for (const auto& [hop, entry] : before) {
    traceChange(af_, false, hop, entry);
    AdjSegmentList& list = listOf(hop);
    // Removes one entry, as another segment may have added an equal one. The entry must be there,
    // since erasing at the end of the list is undefined: lists and cache have to change together.
    list.erase(std::ranges::find(list, entry));
  }
  for (const auto& [hop, entry] : now) {
    traceChange(af_, true, hop, entry);
    AdjSegmentList& list = listOf(hop);
    // Relies on the list being sorted. With an index SID of metric 20 and a label value of metric
    // 5 in the list, an index SID of metric 30 goes between them.
    list.insert(std::ranges::upper_bound(list, entry, isTriedBefore), entry);
  }

  // The other order would leave a moment when a moving segment is in neither list. The working
  // copies are final here, removals included.
  for (const auto& [hop, entry] : now) connectorMap_->mapIs(hop, lists[hop]);
  for (const auto& [hop, list] : lists) {
    if (list.empty())
      connectorMap_->mapDel(hop);
    else
      connectorMap_->mapIs(hop, list);
  }
}

// The members are defined in this file, so another hop type needs its own line here to link.
template class ConnectorMapper<SrcDstTuple>;
template class ConnectorMapper<ProtoLinkKey>;

}  // namespace MplsAgent::TiLfa
