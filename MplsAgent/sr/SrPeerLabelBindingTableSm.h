#pragma once
#include <optional>
#include <set>

#include "MplsAgent/sr/SrLabels.h"
#include "MplsAgent/state/PeerBindingTableRequests.h"
#include "platform/srstatus/PrefixSegments.h"
#include "platform/zok/ReviewQueue.h"

namespace MplsAgent {

// Keeps a binding table for each requested router of an IGP, with the label that this peer expects for each prefix
// segment. A change that concerns one segment is written within its notice, for all peers or for one. A router that is
// newly requested or no longer requested, or has a new SRGB, waits in reviewQueue_ for its review, which goes through
// all segments in slices. A changed segment waits in waitingSegments_ instead when so many change in one turn that
// writing them for all peers would hold up the event loop, and when it changes while another change is being written
// for one peer after the other.
//
// The collections must be empty at the start, and are left as they are at the end.
class SrPeerLabelBindingTableSm : public Kiv::StateMachine {
 public:
  using Tables = SrLabels::ByFamily<Mpls::LabelBindingTableColl>;

  SrPeerLabelBindingTableSm(Ptr<const Mpls::SegmentRouting::Status> corestoreStatus,
                            Ptr<const Memtab::SegmentRouting::Status> memtabStatus, Tables tables,
                            Ptr<const PeerBindingTableRequests> bindingTableRequests,
                            Ptr<Zok::TaskScheduler> scheduler);

 protected:
  // Whether the segment gets bindings in these tables.
  virtual bool canAddPlbtEntry(const Memtab::SegmentRouting::PrefixSegmentInfo&) const { return true; }
  // The label to bind in place of the one that the peer expects. Either may be "no label".
  virtual Zonet::MplsLabel postProcessLabel(Zonet::MplsLabel label) const { return label; }

 private:
  using PrefixAlgoKey = Mpls::SegmentRouting::PrefixAlgoKey;
  using PrefixSegmentInfo = Memtab::SegmentRouting::PrefixSegmentInfo;

  static constexpr size_t kBindingsAtOnce = 2048;  // written within notices in one turn: a few milliseconds' work
  // The review under way, and how far it has come.
  struct Review {
    Review(const Mpls::RouterId& peer, const Memtab::SegmentRouting::PrefixSegments& all)
        : router(peer), segment(all.begin()) {}
    const Mpls::RouterId router;
    Memtab::SegmentRouting::PrefixSegments::Iterator segment;
  };

  void handleInitialized() override;
  void addToReviewQueue(const Mpls::RouterId& router);
  void drainReviewQueue();
  void addOrDeletePeerLabelBindingTable(const Mpls::RouterId& router);
  void handleSegmentChange(const PrefixAlgoKey& key, const PrefixSegmentInfo* info);
  void handlePrefixSegment(const PrefixAlgoKey& key, const std::optional<PrefixSegmentInfo>& info);
  void updatePeerLabelBindingForPrefixFromRouter(const PrefixAlgoKey& key, const Mpls::RouterId& router);
  void updatePeerLabelBinding(const Mpls::RouterId& router, const PrefixAlgoKey& key);
  void updatePeerLabelBinding(Mpls::LabelBindingTable& table, const PrefixAlgoKey& key, const PrefixSegmentInfo& info);
  // A copy of `info`; none when that is null, or when canAddPlbtEntry() refuses the segment.
  std::optional<PrefixSegmentInfo> admitted(const PrefixSegmentInfo* info) const;
  std::optional<PrefixSegmentInfo> segment(const PrefixAlgoKey& key) const { return admitted(segments_.findLast(key)); }

  const Ptr<const Mpls::SegmentRouting::Status> corestoreStatus_;
  const Ptr<const Memtab::SegmentRouting::Status> memtabStatus_;
  const Memtab::SegmentRouting::PrefixSegments segments_;
  const Tables tables_;
  const Ptr<const PeerBindingTableRequests> bindingTableRequests_;
  std::set<Mpls::RouterId> reviewQueue_;
  Mpls::RouterId lastReviewed_;
  std::optional<Review> review_;
  Zok::WorkTask reviewTask_;
  bool betweenPeers_ = false;  // handlePrefixSegment() is writing a segment for one peer after the other
  size_t bindingsInThisTurn_ = 0;
  Zok::TimerTask endOfTurnTask_;
  Zok::ReviewQueue<PrefixAlgoKey> waitingSegments_;
};

// Binds implicit null to a proxy segment for just those peers that have no label for it. So the routes made from these
// tables pop the label before such a peer, which couldn't forward the packet by it.
class SrPeerLabelBindingTableProxySegmentDefaultPopSm final : public SrPeerLabelBindingTableSm {
 public:
  using SrPeerLabelBindingTableSm::SrPeerLabelBindingTableSm;

 private:
  bool canAddPlbtEntry(const Memtab::SegmentRouting::PrefixSegmentInfo& info) const override { return info.isProxy(); }
  Zonet::MplsLabel postProcessLabel(Zonet::MplsLabel label) const override {
    return label ? Zonet::MplsLabel() : Zonet::MplsLabel::implicitNull;
  }
};

}  // namespace MplsAgent
