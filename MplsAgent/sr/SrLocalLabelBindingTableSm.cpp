/*
 * Turns changes in the IGP's prefix segments, and in the router's own data that labels depend on,
 * into calls of SrLabels::bind(). Notices about one prefix or segment are handled at once, while
 * those that concern many queue a walk on walks_. Apart from removals, both ways end in
 * updateLabelBinding(), which computes the label from the present state, so doing a segment twice
 * does no harm.
 */
#include "MplsAgent/sr/SrLocalLabelBindingTableSm.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SrLabelBindingTableSm");

using Memtab::SegmentRouting::PrefixSegmentInfo;
using Memtab::SegmentRouting::PrefixSegments;
using Mpls::SegmentRouting::PfxSegmentFlagsTable;
using SrStatus = Mpls::SegmentRouting::Status;

SrLocalLabelBindingTableSm::SrLocalLabelBindingTableSm(Ptr<const SrStatus> corestoreStatus,
                                                       Ptr<const Memtab::SegmentRouting::Status> memtabStatus,
                                                       Tables tables, Ptr<Zok::TaskScheduler> scheduler)
    : corestoreStatus_(std::move(corestoreStatus)),
      memtabStatus_(std::move(memtabStatus)),
      segments_(memtabStatus_),
      tables_(std::move(tables)),
      walks_(this, std::move(scheduler), "SrLocalLabelBindingTableSm") {
  // Each table's notice looks up its own kind of key, so a removal yields null here even if the
  // other table still has the prefix. The walks and refresh() use findLast() instead, which
  // searches by prefix and algorithm.
  PrefixSegments::tables([this]<class Table>() {
    watch<Table>(memtabStatus_,
                 [this](const auto& key) { handlePrefixSegment(PrefixAlgoKey::of(key), segments_.entry(key)); });
  });
  watch<SrStatus::srgbAttr>(corestoreStatus_, [this] { handleGlobalBlock(); });
  watch<SrStatus::localReachabilityAttr>(corestoreStatus_,
                                         [this](const auto& prefix) { handleIpReachability(prefix); });
  watch<SrStatus::localNoPhpAttr>(corestoreStatus_, [this] { handleLocalReachabilities(); });
  // ownFlags() reads the flags under this router's ids, so a new or lost id can change the label
  // of its own prefixes. Other prefixes get theirs from SRGB and SID alone and needn't be visited.
  watch<SrStatus::routerIdAttr>(corestoreStatus_, [this](auto&) { handleLocalReachabilities(); });
  watch<SrStatus::pfxSegmentFlagsTableAttr, PfxSegmentFlagsTable::pfxSegmentFlagDataAttr>(
      corestoreStatus_, [this](const auto& router, const auto& key) { handlePrefixSegmentFlags(router, key); });
}

void SrLocalLabelBindingTableSm::handleInitialized() {
  TRACE_HANDLER();
  TRACE_DECISION(" Synchronizing all label bindings for prefix segments");
  syncPrefixSegmentLabelBindings();
}

void SrLocalLabelBindingTableSm::handleGlobalBlock() {
  TRACE_HANDLER();
  TRACE_DECISION(" Synchronize all prefix segment label bindings");
  syncPrefixSegmentLabelBindings();
}

void SrLocalLabelBindingTableSm::syncPrefixSegmentLabelBindings() {
  // The walk may meet a prefix once in each table. Since the entry is looked up by key and not
  // taken from the walk, both visits come to the same label.
  walks_.addOnce(segments_, [this](const auto& segment) {
    handlePrefixSegment(segment.key(), segments_.findLast(segment.key()));
  });
}

void SrLocalLabelBindingTableSm::handleLocalReachabilities() {
  TRACE_HANDLER();
  walks_.addOnce(corestoreStatus_->localReachability(), [this](const auto& own) { handleIpReachability(own.k); });
}

void SrLocalLabelBindingTableSm::handlePrefixSegment(const PrefixAlgoKey& key, const PrefixSegmentInfo* info) {
  TRACE_HANDLER("{} algo: {}", key.prefix, key.algorithm);
  if (info) {
    TRACE_DECISION(" Handling prefix segment for {}", key.prefix);
    return updateLabelBinding(key, *info);
  }
  TRACE_DECISION(" Prefix segment for {} deleted", key.prefix);
  if (auto* table = tables_.of(key.prefix)) {
    SrLabels::bind(*table, buildFec(key), {});
    TRACE_DECISION(" Deleted binding for {}", buildFec(key));
  }
}

void SrLocalLabelBindingTableSm::handlePrefixSegmentFlags(const Mpls::RouterId& router, const PrefixAlgoKey& key) {
  // Flags of other routers have no part in the label that this router binds.
  if (!corestoreStatus_->routerIdHas(router)) return;
  TRACE_HANDLER("{} algo: {}", key.prefix, key.algorithm);
  refresh(key);
}

// Looks the prefix up under each algorithm, which is cheaper than a walk over all segments.
void SrLocalLabelBindingTableSm::handleIpReachability(const Zonet::IpGenPrefix& prefix) {
  TRACE_HANDLER(prefix);
  // Without the table for algorithms one lookup of algorithm 0 does; with it there are 256, from 0
  // to 255. The counter is wider than uint8_t because an 8-bit one would wrap from 255 to 0 and
  // the loop would not end.
  const unsigned last = memtabStatus_->prefixSegmentWithAlgos() ? UINT8_MAX : 0;
  for (unsigned algorithm = 0; algorithm <= last; ++algorithm) refresh({prefix, static_cast<uint8_t>(algorithm)});
}

void SrLocalLabelBindingTableSm::refresh(const PrefixAlgoKey& key) {
  // Nothing is removed when the segment is absent: the notice of its removal does that.
  if (const PrefixSegmentInfo* info = segments_.findLast(key)) {
    TRACE_DECISION(" Updating label binding for {}", buildFec(key));
    updateLabelBinding(key, *info);
  }
}

void SrLocalLabelBindingTableSm::updateLabelBinding(const PrefixAlgoKey& key, const PrefixSegmentInfo& info) {
  const Mpls::FwdEqvClass fec = buildFec(key);
  auto* table = tables_.of(key.prefix);
  if (!table) {
    TRACE_AT(1, "No label binding table for the address family of {}", fec);
    return;
  }
  // A segment that these tables don't take gets "no label", which makes bind() remove what is
  // there. So a segment that stops being a proxy segment also loses its binding in the tables for
  // proxy segments only.
  const Zonet::MplsLabel label =
      canAddLlbtEntry(info) ? SrLabels::mplsLabel(*corestoreStatus_, key, info.sid) : Zonet::MplsLabel();
  SrLabels::bind(*table, fec, label);
  if (label)
    TRACE_DECISION(" Added binding for {} -> {}", fec, label);
  else
    TRACE_DECISION(" Deleting existing binding for {}", fec);
}

}  // namespace MplsAgent
