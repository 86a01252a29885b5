#pragma once
#include "MplsAgent/sr/SrLabels.h"
#include "platform/srstatus/PrefixSegments.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Keeps the label that this router binds to each prefix segment of an IGP in the local binding tables. A change that
// concerns one prefix is written within its notice; the start, a new SRGB and whatever else concerns all, in slices.
//
// Should the IGP publish algorithm 0 of a prefix both in prefixSegment and in prefixSegmentWithAlgo, the two entries
// share one binding: the latest change of either decides, and the removal of either removes it. When the label is
// worked out again for another reason, such as a new SRGB, the entry in prefixSegmentWithAlgo counts.
//
// The tables must be empty at the start, and are left as they are at the end.
class SrLocalLabelBindingTableSm : public Kiv::StateMachine {
 public:
  using Tables = SrLabels::ByFamily<Mpls::LabelBindingTable>;

  SrLocalLabelBindingTableSm(Ptr<const Mpls::SegmentRouting::Status> corestoreStatus,
                             Ptr<const Memtab::SegmentRouting::Status> memtabStatus, Tables tables,
                             Ptr<Zok::TaskScheduler> scheduler);

 protected:
  // Whether the segment gets a binding in these tables.
  virtual bool canAddLlbtEntry(const Memtab::SegmentRouting::PrefixSegmentInfo&) const { return true; }

 private:
  using PrefixAlgoKey = Mpls::SegmentRouting::PrefixAlgoKey;

  void handleInitialized() override;
  // `info` is null when the segment has been removed.
  void handlePrefixSegment(const PrefixAlgoKey& key, const Memtab::SegmentRouting::PrefixSegmentInfo* info);
  void handlePrefixSegmentFlags(const Mpls::RouterId& router, const PrefixAlgoKey& key);
  void handleIpReachability(const Zonet::IpGenPrefix& prefix);
  void handleLocalReachabilities();
  void handleGlobalBlock();
  void syncPrefixSegmentLabelBindings();
  void refresh(const PrefixAlgoKey& key);
  void updateLabelBinding(const PrefixAlgoKey& key, const Memtab::SegmentRouting::PrefixSegmentInfo& info);

  const Ptr<const Mpls::SegmentRouting::Status> corestoreStatus_;
  const Ptr<const Memtab::SegmentRouting::Status> memtabStatus_;
  const Memtab::SegmentRouting::PrefixSegments segments_;
  const Tables tables_;
  Zok::WalkQueue walks_;
};

// Binds labels to the proxy segments only, for the tables that srProxySegDefaultPop needs.
class SrLocalLabelBindingTableProxySegmentOnlySm final : public SrLocalLabelBindingTableSm {
 public:
  using SrLocalLabelBindingTableSm::SrLocalLabelBindingTableSm;

 private:
  bool canAddLlbtEntry(const Memtab::SegmentRouting::PrefixSegmentInfo& info) const override { return info.isProxy(); }
};

}  // namespace MplsAgent
