/*
 * Keeps the peers' binding tables in step with three kinds of notices. A changed segment reaches
 * handleSegmentChange(), which writes it to the tables of all peers or leaves it to
 * waitingSegments_. News from one router about one prefix recomputes a single binding, and
 * whatever touches a whole router goes through reviewQueue_ to drainReviewQueue(). The labels are
 * worked out in the second updatePeerLabelBinding(), which reads the router's data afresh from
 * both statuses, so it doesn't matter whether segment, SRGB or flags come first.
 */
#include "MplsAgent/sr/SrPeerLabelBindingTableSm.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SrLabelBindingTableSm");

using Memtab::SegmentRouting::PrefixSegmentInfo;
using Memtab::SegmentRouting::PrefixSegments;
using Mpls::RouterId;
using Mpls::SegmentRouting::PeerOrigPfxTable;
using Mpls::SegmentRouting::PfxSegmentFlagsTable;
using SrMemtabStatus = Memtab::SegmentRouting::Status;
using SrStatus = Mpls::SegmentRouting::Status;

// The scheduler is copied into the first two tasks and moved into waitingSegments_, so that member
// must stay the last of the three in the class. segments_ likewise needs memtabStatus_ declared
// before it, as the parameter has been moved from by then.
SrPeerLabelBindingTableSm::SrPeerLabelBindingTableSm(Ptr<const SrStatus> corestoreStatus,
                                                     Ptr<const SrMemtabStatus> memtabStatus, Tables tables,
                                                     Ptr<const PeerBindingTableRequests> bindingTableRequests,
                                                     Ptr<Zok::TaskScheduler> scheduler)
    : corestoreStatus_(std::move(corestoreStatus)),
      memtabStatus_(std::move(memtabStatus)),
      segments_(memtabStatus_),
      tables_(std::move(tables)),
      bindingTableRequests_(std::move(bindingTableRequests)),
      reviewTask_(this, scheduler, "RouterIdReviewTask", [this] { drainReviewQueue(); }),
      endOfTurnTask_(this, scheduler, "SrSegmentBurstTask", [this] { bindingsInThisTurn_ = 0; }),
      waitingSegments_(this, std::move(scheduler), "SrSegmentReviewTask",
                       [this](const PrefixAlgoKey& key) { handlePrefixSegment(key, segment(key)); }) {
  PrefixSegments::tables([this]<class Table>() {
    watch<Table>(memtabStatus_,
                 [this](const auto& key) { handleSegmentChange(PrefixAlgoKey::of(key), segments_.entry(key)); });
  });
  watch<PeerBindingTableRequests::dsRouterAttr>(bindingTableRequests_,
                                                [this](const RouterId& router) { addToReviewQueue(router); });

  // Skips the routers whose labels are not requested, which are most of the network.
  const auto handleRouter = [this](const RouterId& router) {
    if (bindingTableRequests_->dsRouterHas(router)) addToReviewQueue(router);
  };
  watch<SrMemtabStatus::globalBlockAttr>(memtabStatus_, handleRouter);
  watch<SrStatus::pfxSegmentFlagsTableAttr>(corestoreStatus_, handleRouter);
  watch<SrStatus::peerOrigPfxTableAttr>(corestoreStatus_, handleRouter);

  // One prefix of one router is a single binding, so it is written within the notice and doesn't
  // count towards kBindingsAtOnce.
  const auto handleRoutersPrefix = [this](const RouterId& router, const PrefixAlgoKey& key) {
    updatePeerLabelBindingForPrefixFromRouter(key, router);
  };
  watch<SrStatus::pfxSegmentFlagsTableAttr, PfxSegmentFlagsTable::pfxSegmentFlagDataAttr>(corestoreStatus_,
                                                                                          handleRoutersPrefix);
  watch<SrStatus::peerOrigPfxTableAttr, PeerOrigPfxTable::peerOrigPfxListAttr>(corestoreStatus_, handleRoutersPrefix);
}

void SrPeerLabelBindingTableSm::handleInitialized() {
  TRACE_HANDLER();
  for (const DownstreamRouter& router : bindingTableRequests_->dsRouter()) addToReviewQueue(router.routerId());
}

void SrPeerLabelBindingTableSm::addToReviewQueue(const RouterId& router) {
  TRACE_HANDLER(router);
  // The set merges repeated requests for a router that still waits. One whose review is under way
  // has already left the set, so it goes in again and gets a second full review, which covers the
  // segments passed before the change.
  reviewQueue_.insert(router);
  reviewTask_.scheduleTask();
}

// The routers take turns in the order of their ids, so one whose SRGB keeps changing holds up no other.
void SrPeerLabelBindingTableSm::drainReviewQueue() {
  TRACE_HANDLER();
  do {
    if (review_ && review_->segment != segments_.end()) {
      const PrefixAlgoKey key = (*review_->segment).key();
      TRACE_DECISION(" Update a peer label binding for peer {} and prefix {}", review_->router, buildFec(key));
      updatePeerLabelBinding(review_->router, key);
      ++review_->segment;
      // Goes to the loop's condition, so the scheduler is asked after each segment and not just
      // after each router.
      continue;
    }
    review_.reset();
    if (reviewQueue_.empty()) return;
    const auto next = reviewQueue_.upper_bound(lastReviewed_);
    // After router 5, a queue of {2, 5, 9} gives 9, then wraps round to 2, then 5.
    lastReviewed_ = reviewQueue_.extract(next != reviewQueue_.end() ? next : reviewQueue_.begin()).value();
    addOrDeletePeerLabelBindingTable(lastReviewed_);
  } while (reacts() && !reviewTask_.taskScheduler()->taskShouldYield());
  // Reached when the loop stops at its condition; an empty queue has returned above. review_ stays
  // as it is, and the next run goes on from its segment.
  reviewTask_.scheduleTask();
}

void SrPeerLabelBindingTableSm::addOrDeletePeerLabelBindingTable(const RouterId& router) {
  TRACE_HANDLER(router);
  // Asks for the present state, since a request may have come and gone while the router waited.
  if (bindingTableRequests_->dsRouterHas(router)) {
    TRACE_DECISION(" Create a new peer label binding table for {}", router);
    for (const auto& peers : {tables_.v4, tables_.v6})
      if (peers) peers->bindingTableIs(router);
    review_.emplace(router, segments_);
  } else {
    TRACE_DECISION(" Delete peer binding table for router {}", router);
    for (const auto& peers : {tables_.v4, tables_.v6})
      if (peers) peers->bindingTableDel(router);
  }
}

std::optional<PrefixSegmentInfo> SrPeerLabelBindingTableSm::admitted(const PrefixSegmentInfo* info) const {
  return info && canAddPlbtEntry(*info) ? std::optional(*info) : std::nullopt;
}

void SrPeerLabelBindingTableSm::handleSegmentChange(const PrefixAlgoKey& key, const PrefixSegmentInfo* info) {
  // A change costs one binding per table. With 64 peers, 32 segments make 2048 and are still
  // written at once; the 33rd makes 2112 and waits.
  if (const auto* peers = tables_.of(key.prefix)) bindingsInThisTurn_ += peers->bindingTables();
  endOfTurnTask_.scheduleTask();
  if (betweenPeers_ || bindingsInThisTurn_ > kBindingsAtOnce)
    waitingSegments_.add(key);
  else
    handlePrefixSegment(key, admitted(info));
}

void SrPeerLabelBindingTableSm::handlePrefixSegment(const PrefixAlgoKey& key,
                                                    const std::optional<PrefixSegmentInfo>& info) {
  TRACE_HANDLER("{} algo: {}", key.prefix, key.algorithm);
  // Writing a binding can set off a notice that changes a segment again. While the flag is set,
  // handleSegmentChange() just queues such a change. Written at once, it would be overwritten with
  // the older `info` for the peers still to come in this loop.
  betweenPeers_ = true;
  auto* peers = tables_.of(key.prefix);
  if (!peers) {
    TRACE_AT(1, "No peer label binding tables for the address family of {}", key.prefix);
  } else if (info) {
    TRACE_DECISION(" Add label binding to all peers for prefix {} algo: {}", key.prefix, key.algorithm);
    for (Mpls::LabelBindingTable& table : peers->bindingTable()) {
      TRACE_DECISION("Update the label binding for prefix: {} in PLBT of router: {}", key.prefix, table.routerId());
      updatePeerLabelBinding(table, key, *info);
    }
  } else {
    // `info` is empty for a deleted segment and for one that canAddPlbtEntry() refuses, so a
    // segment that is no longer admitted loses its bindings here too.
    TRACE_DECISION(" Delete label binding from all peers for prefix {} algo: {}", key.prefix, key.algorithm);
    for (Mpls::LabelBindingTable& table : peers->bindingTable()) {
      TRACE_DECISION(" Delete label binding for {} : {}", table.routerId(), key.prefix);
      SrLabels::bind(table, buildFec(key), {});
    }
  }
  betweenPeers_ = false;
}

void SrPeerLabelBindingTableSm::updatePeerLabelBindingForPrefixFromRouter(const PrefixAlgoKey& key,
                                                                          const RouterId& router) {
  TRACE_HANDLER("{} algo: {} routerId: {}", key.prefix, key.algorithm, router);
  if (!segment(key)) return;
  TRACE_DECISION(" Recomputing label binding of peer {} for prefix {} algo: {}", router, key.prefix, key.algorithm);
  updatePeerLabelBinding(router, key);
}

void SrPeerLabelBindingTableSm::updatePeerLabelBinding(const RouterId& router, const PrefixAlgoKey& key) {
  auto* peers = tables_.of(key.prefix);
  const auto table = peers ? peers->bindingTable(router) : nullptr;
  if (const auto info = table ? segment(key) : std::nullopt) updatePeerLabelBinding(*table, key, *info);
}

void SrPeerLabelBindingTableSm::updatePeerLabelBinding(Mpls::LabelBindingTable& table, const PrefixAlgoKey& key,
                                                       const PrefixSegmentInfo& info) {
  const RouterId& router = table.routerId();
  const auto* peerGb = SrMemtabStatus::globalBlockAttr::read(*memtabStatus_, router);
  // For a peer with the SRGB 17000/100 and a SID index of 9, the expected label is 17009.
  // postProcessLabel() may turn a label into none or the reverse, so the test of `label` below
  // must look at its result.
  const Zonet::MplsLabel label = postProcessLabel(SrLabels::peerLabel(*corestoreStatus_, router, peerGb, key, info));
  const Mpls::FwdEqvClass fec = buildFec(key);
  SrLabels::bind(table, fec, label);
  if (label) {
    TRACE_DECISION(" Add a label binding for {} : {} --> {}", router, fec, label);
  } else {
    TRACE_DECISION(" No valid label computed for fec {}", fec);
    TRACE_DECISION(" Remove a label binding for {} : {}", router, fec);
  }
}

}  // namespace MplsAgent
