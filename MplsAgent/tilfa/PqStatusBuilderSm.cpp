/*
 * Turns each CSPF result into the next hop and label stack of a repair, separately for each
 * algorithm, and stores it in pqStatus. A watched change goes to a handler that picks the results
 * it can concern and puts their index and algorithm on reviewQueue_. review() later computes the
 * stack afresh from the state of that moment, and stores it or deletes what was stored. So a
 * handler that queues too much costs only a computation, while a key it misses keeps an outdated
 * stack. built_ mirrors the stored keys, so that they are found even after their requests have
 * gone.
 */
#include "MplsAgent/tilfa/PqStatusBuilderSm.h"

#include <cmath>

#include "MplsAgent/tilfa/RepairPath.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/lumo/Assert.h"
#include "platform/srstatus/PrefixSegments.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Mpls::FwdEqvClass;
using Mpls::RouterId;
using SrStatus = Memtab::SegmentRouting::Status;

namespace {

// Whether decisions are traced as text, too. Only then does handlePeerLabelBindingTable() trace the results that it
// leaves alone: they are too many for the trace file.
bool isWatched() { return traceModule.on(Trace::kDecisionLevel, Trace::Module::kText); }

}  // namespace

// Members are initialized in the order of their declaration in the header. labels_ reads in_, and
// the current limit starts from firstLabelStackSize_, so in_ and firstLabelStackSize_ must stay
// declared ahead of them.
PqStatusBuilderSm::PqStatusBuilderSm(const CspfResponseInputs& inputs, Ptr<const PRouterToPqIdxMap> pRouterToPqIdxMap,
                                     const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap,
                                     Ptr<const AdjSegmentConnectorMap> adjSegmentConnectorMap,
                                     Ptr<const AdjSegmentConnectorMapV2> adjSegmentConnectorMapV2)
    : in_(inputs),
      labels_{.af = in_.af,
              .srCorestoreStatus = in_.srCorestoreStatus,
              .srStatus = in_.srMemtabStatus,
              .routerToNodeSegmentMapPerAlgo = in_.routerToNodeSegmentMapPerAlgo,
              .plbtColl = in_.srIgpCtx->plbt(in_.af),
              .adjSegmentConnectorMap = std::move(adjSegmentConnectorMap),
              .adjSegmentConnectorMapV2 = std::move(adjSegmentConnectorMapV2)},
      pRouterToPqIdxMap_(std::move(pRouterToPqIdxMap)),
      algoSet_(pqIdxToPathKeyMap->algoSet()),
      firstLabelStackSize_(in_.routingHwStatus->nexthopGroupMplsLabelStackSize()),
      nexthopGroupMplsLabelStackSize_(firstLabelStackSize_),
      reviewQueue_(this, in_.scheduler, stringValue(in_.af) + "-pqStatusBuilderSm",
                   [this](const PqIdxAlgoKey& key) { review(key); }) {
  // The computation of the P node's label follows this pointer without a test, so a null one is
  // fatal here, before anything is watched.
  if (!labels_.plbtColl) Lumo::fatal("srIgpCtx()->plbt( af() ) != NULL");
  reviewQueue_.endOfRunIs([this] {
    TRACE_DECISION("{} Processed {} PqIdxs on the review queue in this walk", in_.af, reviewQueue_.reviewed());
  });
  using AlgoSet = PqIdxToPathKeyMap::AlgoSet;
  // The handler isn't told whether the result is new, changed or gone: review() finds out when it
  // looks the index up.
  watch<Cspf::Status::pqInfoAttr>(in_.cspfStatus, [this](PqIdx pqIdx) { handlePqInfo(pqIdx); });
  watch<AlgoSet::linkAttr>(algoSet_, [this](const AlgoSet::Link& link) { handlePqInfoWithAlgo(link.key, link.value); });
  // A reserved service label moves the limit of every stack by one, so no result can be left out.
  watch<Mpls::Config::reserveServiceLabelAttr>(in_.mplsConfig, [this] { handleAllPqInfos(); });
  watch<Routing::Hardware::Status::nexthopGroupMplsLabelStackSizeAttr>(in_.routingHwStatus,
                                                                       [this] { handleLabelStackSize(); });
  watchSegments();
  watchPeerLabels();
}

void PqStatusBuilderSm::watchSegments() {
  using Memtab::SegmentRouting::AdjacencySegment;
  using Memtab::SegmentRouting::AdjacencySegmentKey;
  watch<SrStatus::globalBlockAttr>(labels_.srStatus, [this](const RouterId& router) { handleGlobalBlock(router); });
  // The prefix is dropped: the P node's label is taken for the first prefix of the router's set,
  // and a change anywhere in the set may change which one is first.
  watch<RouterToNodeSegmentMapPerAlgo::routerToNodeSegmentMapAttr, RouterToNodeSegmentMap::prefixMapAttr,
        RouterToNodeSegment::prefixAttr>(labels_.routerToNodeSegmentMapPerAlgo,
                                         [this](uint8_t algo, const RouterId& router, const Zonet::IpGenPrefix&) {
                                           handleRouterNodeSegment(router, algo);
                                         });
  watch<AdjSegmentConnectorMap::mapAttr>(labels_.adjSegmentConnectorMap,
                                         [this](const SrcDstTuple& hop) { handleAdjacencySegmentConnector(hop); });
  // This map is read only for algorithms other than 0 in IS-IS topologies. The protocol id is
  // dropped, so results of another level over the same link are queued too, at the cost of a
  // review.
  watch<AdjSegmentConnectorMapV2::mapAttr>(labels_.adjSegmentConnectorMapV2, [this](const ProtoLinkKey& hop) {
    handleAdjacencySegmentConnectorV2(hop.link);
  });

  // A segment's flag kLocal decides whether its label needs the P node's label above it. The two maps above hold the
  // segments' SIDs, metrics and links, but not this flag, so its changes are watched here.
  SrStatus::adjSegmentTable(in_.af, [this]<class Table>() {
    watch<Table>(labels_.srStatus, [this](const AdjacencySegmentKey& key, const AdjacencySegment* before) {
      const AdjacencySegment* now = Table::read(*labels_.srStatus, key);
      // Only a flag that flips on a segment present before and after counts here; segments that
      // come or go are left to the two maps. Without a neighbour there is no hop to look for.
      if (before && now && before->isLocal() != now->isLocal() && !now->nbr.empty())
        handleAdjacencySegmentConnector({key.routerId, now->nbr[0].routerId});
    });
  });
}

// The P node's label is reached through the first hop's table, the binding in it and the label
// stack of that binding. A change at each of these depths can give or take the label, hence three
// watches.
void PqStatusBuilderSm::watchPeerLabels() {
  using Peers = Mpls::LabelBindingTableColl;
  using Table = Mpls::LabelBindingTable;
  watch<Peers::bindingTableAttr>(labels_.plbtColl,
                                 [this](const RouterId& router) { handlePeerLabelBindingTable(router); });
  watch<Peers::bindingTableAttr, Table::bindingAttr>(
      labels_.plbtColl, [this](const RouterId& router, const FwdEqvClass& fec, const Mpls::FecLabelSet* gone) {
        if (gone) handlePeerMplsLabel(router, fec);  // the label of a new binding comes in the next notice
      });
  watch<Peers::bindingTableAttr, Table::bindingAttr, Mpls::FecLabelSet::mplsLsAttr>(
      labels_.plbtColl, [this](const RouterId& router, const FwdEqvClass& fec, const Mpls::MplsDynamicLabelStack&) {
        handlePeerMplsLabel(router, fec);
      });
}

void PqStatusBuilderSm::handleInitialized() {
  TRACE_HANDLER();
  // A result whose next hop has no known router ID gets no stack. The first callback queues only
  // the results through one address, the second queues them all.
  followNeighbours(
      labels_.srCorestoreStatus, [this](const Zonet::IpGenAddr& nextHop) { handleFibViaToId(nextHop); },
      [this] { handleAllPqInfos(); });
}

// A result that passes the test is queued in all its algorithms. The loop may run over cspfStatus
// directly because handlePqInfo() only queues and changes nothing there.
template <class Test>
void PqStatusBuilderSm::handlePqInfosWith(Test test) {
  Cspf::Status::pqInfoAttr::forEach(*in_.cspfStatus, [&](const PqInfo& result) {
    if (test(result)) handlePqInfo(result.pqIdx);
  });
}

void PqStatusBuilderSm::handleAllPqInfos() {
  TRACE_DECISION("{}: Iterate over all PqInfo to build repair label stacks", in_.af);
  handlePqInfosWith([](const PqInfo&) { return true; });
}

void PqStatusBuilderSm::handleLabelStackSize() {
  // While the size is unknown, the last limit stays in force and the stored stacks are left as
  // they are.
  if (!in_.routingHwStatus->labelStackSizeKnown()) return;
  // Started with 6 labels, a drop to 4 gives a limit of 4, and a later rise to 8 gives min(6, 8) =
  // 6. A further rise to 10 leaves it at 6, so nothing is queued.
  const uint8_t size = std::min(firstLabelStackSize_, in_.routingHwStatus->nexthopGroupMplsLabelStackSize());
  if (std::exchange(nexthopGroupMplsLabelStackSize_, size) != size) handleAllPqInfos();
}

void PqStatusBuilderSm::handleFibViaToId(const Zonet::IpGenAddr& address) {
  TRACE_HANDLER(address);
  // The interface isn't compared, although the router ID is looked up with it. Results with the
  // same address on another interface are therefore reviewed too.
  handlePqInfosWith([&](const PqInfo& result) { return result.nextHop == address; });
}

// Queues the results whose labels may come from the router's SRGB: the router is the result's first hop, or a hop of
// the result's path begins at the router.
void PqStatusBuilderSm::handleGlobalBlock(const RouterId& router) {
  TRACE_HANDLER(router);
  handlePqInfosWith([&](const PqInfo& result) {
    // Only labels of adjacency segments are computed from an SRGB here. A path of one router has
    // no hop and so no such label: its stack is an implicit null or a label from the first hop's
    // binding table.
    if (result.path.size() < 2) return false;
    if (labels_.getFirstHopRouter(result) == router) return true;
    // The last router is left out, as no hop begins there: in a path A, B, C only A and B are
    // compared. Writing i + 1 on the left also keeps an unsigned size from wrapping below zero.
    for (uint32_t i = 0; i + 1 < result.path.size(); ++i) {
      if (!compareIgpRouterIdMplsRouterId(router, result.path[i])) continue;
      TRACE_DECISION("{}: Add {} to PqStatusBuilderSm review q", in_.af, result.pqIdx);
      return true;
    }
    return false;
  });
}

void PqStatusBuilderSm::handleRouterNodeSegment(const RouterId& router, uint8_t algo) {
  TRACE_HANDLER("rtrId : {}, algo : {}", router, algo);
  // Only results with this router as their P node carry its node segment's label, and only in this
  // algorithm. algoSet_ isn't asked, so a repair via may be built before a request uses it.
  for (const PqIdx pqIdx : pRouterToPqIdxMap_->values(router)) {
    TRACE_DECISION("{}: Add {} to PqStatusBuilderSm review queue", in_.af, pqIdx);
    reviewQueueIs({pqIdx, algo});
  }
}

void PqStatusBuilderSm::handleAdjacencySegmentConnector(const SrcDstTuple& hop) {
  TRACE_HANDLER();
  handlePqInfosWith([&](const PqInfo& result) {
    // Direction matters: in a path A, B, C a change of the segment from B to C matches at i = 1,
    // and one from C to B doesn't match.
    for (uint32_t i = 0; i + 1 < result.path.size(); ++i) {
      if (!compareIgpRouterIdMplsRouterId(hop.src, result.path[i])) continue;
      if (!compareIgpRouterIdMplsRouterId(hop.dst, result.path[i + 1])) continue;
      TRACE_DECISION("{} Adjacency segment connecting {} and {} changed, putting PqIdx {} on review queue", in_.af,
                     hop.src, hop.dst, result.pqIdx);
      return true;
    }
    return false;
  });
}

// Results over a parallel link count too: a segment that now also leads over `link` can't be used any more for a hop
// that must take the parallel one.
void PqStatusBuilderSm::handleAdjacencySegmentConnectorV2(const Cspf::LinkKey& link) {
  TRACE_HANDLER();
  const Cspf::IgpRouterId& neighbour = getNbrFromLinkKey(link);
  handlePqInfosWith([&](const PqInfo& result) {
    for (const Cspf::LinkKey& used : result.link) {
      // The link ids are left out of the comparison: with links 1 and 2 between the same two
      // routers, a change on link 2 also queues a result that uses link 1.
      if (used.source != link.source || getNbrFromLinkKey(used) != neighbour) continue;
      TRACE_DECISION("{} Adjacency segment connecting {} and {} linkId {} changed, putting PqIdx {} on review queue",
                     in_.af, link.source, neighbour, getLinkIdFromLinkKey(used), result.pqIdx);
      return true;
    }
    return false;
  });
}

void PqStatusBuilderSm::handlePeerLabelBindingTable(const RouterId& router) {
  handlePqInfosWith([&](const PqInfo& result) {
    if (result.path.empty()) return false;
    // A table that comes or goes can matter only as the first hop's, since the P node's label is
    // read from no other.
    if (labels_.getFirstHopRouter(result) == router) return true;
    if (isWatched()) TRACE_DECISION("{} not first-hop router for PqIdx {}", router, result.pqIdx);
    return false;
  });
}

// Each neighbour and each Q node binds every prefix segment, and hardly any of these labels is in a repair stack: only
// the results whose P node originates the prefix are looked at. A change of the originator arrives at
// handleRouterNodeSegment().
void PqStatusBuilderSm::handlePeerMplsLabel(const RouterId& router, const FwdEqvClass& fec) {
  const auto* segment = Memtab::SegmentRouting::PrefixSegments(labels_.srStatus).find({fec.prefix(), fec.algoId()});
  // These tests come before the trace and before any result is read, so the many bindings that
  // concern no P node end here cheaply.
  if (!segment || !segment->isNode() || !pRouterToPqIdxMap_->keyHas(segment->routerId)) return;
  TRACE_HANDLER("Router ID {}, FEC: {}, algo:{}", router, fec, fec.algoId());
  for (const PqIdx pqIdx : pRouterToPqIdxMap_->values(segment->routerId)) {
    const PqInfo* result = findPqInfo(*in_.cspfStatus, pqIdx);
    // The relation is kept by another machine, so an index in it may already be gone from
    // cspfStatus.
    if (result && needsPeerLabel(*result, router, fec)) handlePqInfo(pqIdx);
  }
}

// Repeats the choices made when the P node's label is computed: the table of the first hop, and
// the first prefix of the P node in the FEC's algorithm. If that computation changes, this must
// change with it, or label changes will go unnoticed.
bool PqStatusBuilderSm::needsPeerLabel(const PqInfo& result, const RouterId& router, const FwdEqvClass& fec) const {
  if (result.path.empty()) return false;
  if (labels_.getFirstHopRouter(result) != router) {
    TRACE_DECISION("{} not first-hop router for PqIdx {} ignore peer-label channge for {}", router, result.pqIdx, fec);
    return false;
  }
  const RouterId pNode = pNodeOf(result);
  const auto nodeSegments = labels_.routerToNodeSegmentMapPerAlgo->nodeSegments(fec.algoId(), pNode);
  // Without a node segment the stack can't be built whatever the binding says. When one appears,
  // handleRouterNodeSegment() queues the result.
  if (!nodeSegments) {
    TRACE_DECISION("No {} node-segment corresponding to P-router {} for PqIdx {}, ignore peer label change for {}",
                   in_.af, pNode, result.pqIdx, fec);
    return false;
  }
  if (nodeSegments->firstPrefix() == fec.prefix()) return true;
  TRACE_DECISION("Ignore peer label change for {}, is not node-segment of P-router {} of PqIdx {}", fec, pNode,
                 result.pqIdx);
  return false;
}

void PqStatusBuilderSm::handlePqInfo(PqIdx pqIdx) {
  TRACE_HANDLER(pqIdx);
  if (!algoSet_->keyHas(pqIdx)) TRACE_DECISION("pqIdx is not present in pqIdxToPathKeyMap");
  for (const uint8_t algo : algoSet_->values(pqIdx)) {
    TRACE_DECISION("{}: Put PqIdx {} algo: {} on review queue", in_.af, pqIdx, algo);
    reviewQueueIs({pqIdx, algo});
  }
  // Algorithms that no request uses any more are missing from algoSet_, but their repair vias are
  // still stored. Without this loop they would outlive the result. With requests in algorithm 0
  // and repair vias in 0 and 128, both keys are queued, and 0 is still reviewed once.
  for (const uint8_t algo : built_->values(pqIdx)) reviewQueueIs({pqIdx, algo});
}

void PqStatusBuilderSm::handlePqInfoWithAlgo(PqIdx pqIdx, uint8_t algo) {
  TRACE_DECISION("{}: Put PqIdx {} on review queue for algo{}", in_.af, pqIdx, algo);
  reviewQueueIs({pqIdx, algo});
}

void PqStatusBuilderSm::reviewQueueIs(const PqIdxAlgoKey& key) {
  // Asked before the key is added, as the queue is pending afterwards in any case. So the trace
  // appears once for each walk.
  if (!reviewQueue_.pending()) TRACE_DECISION("{}: Scheduling PqStatusBuilderSm walk", in_.af);
  reviewQueue_.add(key);
}

void PqStatusBuilderSm::review(const PqIdxAlgoKey& key) {
  if (reviewQueue_.reviewed() == 1) TRACE_DECISION("PqStatusBuilderSm walk is running");
  TRACE_DECISION("{}, Processing pqIdx: {}, algo: {} from review queue", in_.af, key.pqIdx, key.algo);
  const PqInfo* result = findPqInfo(*in_.cspfStatus, key.pqIdx);
  // The result may have gone since the key was queued. The key alone is enough to delete its
  // repair via.
  if (!result) {
    TRACE_DECISION("{} Delete repair label stack for PqIdx {} for algo{}", in_.af, key.pqIdx, key.algo);
    return repairViaDel(key);
  }
  Zonet::BoundedMplsLabelStack stack = labels_.getRepairLabelStack(*result, key.algo);
  if (!isAcceptable(key.pqIdx, stack)) {
    TRACE_DECISION("{} Delete repair label stack for PqIdx {}", in_.af, key.pqIdx);
    return repairViaDel(key);
  }
  // The time is left out here, because repairViaIs() decides whether the old one stays.
  repairViaIs({.pqIdxAlgoKey = key,
               .nexthopIp = result->nextHop,
               .nexthopIntf = result->nextHopIntf,
               .labelStack = std::move(stack),
               .qNode = qNodeOf(*result)});
}

bool PqStatusBuilderSm::isAcceptable(PqIdx pqIdx, const Zonet::BoundedMplsLabelStack& stack) const {
  // Empty means that some label could not be found. A P node that is itself the first hop doesn't
  // end up here, as its stack holds an implicit null.
  if (stack.empty()) {
    TRACE_DECISION("{} No repair label stack found for PqIdx {}", in_.af, pqIdx);
    return false;
  }
  uint32_t limit = nexthopGroupMplsLabelStackSize_;
  // The test for zero keeps the unsigned limit from wrapping round to a huge number that would let
  // every stack through. Example: a P node's label and two adjacency labels make 3, which fits a
  // limit of 3; with a label reserved the limit is 2, and the stack is refused.
  if (limit && in_.mplsConfig->reserveServiceLabel() && Kiv::getToggleState("ReserveServiceLabel", "Mpls.json"))
    --limit;
  if (stack.size() <= limit) return true;
  TRACE_DECISION("{} Label stack depth exceeded for PqIdx {}, size {}, exp <= {}", in_.af, pqIdx, stack.size(), limit);
  return false;
}

void PqStatusBuilderSm::repairViaIs(RepairVia via) {
  const PqIdxAlgoKey key = via.key();
  if (const RepairVia* stored = PqStatus::repairViaAttr::read(*in_.pqStatus, key)) {
    // Taking over the stored time first makes the comparison turn on the content alone, so an
    // unchanged repair via is not written again.
    via.lastUpdatedTime = stored->lastUpdatedTime;
    if (via == *stored) return;
  }
  // One counter serves all keys. If two repair vias change while the clock shows 100, the first
  // gets 100 and the second the next representable number above it; a clock that steps back can't
  // lower the version either.
  lastUpdatedTime_ = std::max(in_.scheduler->currentTime(), std::nextafter(lastUpdatedTime_, Kiv::kNever));
  via.lastUpdatedTime = lastUpdatedTime_;
  TRACE_DECISION("{} Add repair label stack {} for PqIdx {} for algo {}", in_.af, via.labelStack, key.pqIdx, key.algo);
  // built_ has to change together with pqStatus: handlePqInfo() relies on it to find this key once
  // no request uses it.
  built_->linkIs(key.pqIdx, key.algo);
  in_.pqStatus->repairViaIs(std::move(via));
}

// Also reached for keys that have no repair via, for example when the first review of a result
// finds no label.
void PqStatusBuilderSm::repairViaDel(const PqIdxAlgoKey& key) {
  built_->linkDel(key.pqIdx, key.algo);
  in_.pqStatus->repairViaDel(key);
}

}  // namespace MplsAgent::TiLfa
