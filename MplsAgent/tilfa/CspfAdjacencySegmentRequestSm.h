#pragma once
#include "MplsAgent/tilfa/SegmentRequestSm.h"

namespace MplsAgent::TiLfa {

// The requests of the adjacency segments of IS-IS that may be protected. For a segment of this router, the request is
// for another path to the neighbour across the link; for a global segment of another router, for another path to that
// router.
class CspfAdjacencySegmentRequestSm final : public SegmentRequestSm<Mpls::SegmentRouting::AdjacencySegmentKey> {
 public:
  CspfAdjacencySegmentRequestSm(const Ptr<Zok::TaskScheduler>& scheduler, Zonet::AddressFamily af,
                                const Ptr<const SrIgpContext>& srIgpCtx, Ptr<AdjSegmentKeyPathKeyMapper> mapper,
                                Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable);

 private:
  using Key = Mpls::SegmentRouting::AdjacencySegmentKey;
  using Segment = Mpls::SegmentRouting::AdjacencySegment;

  template <class... Attribute>
  void watchSegments();
  void handleInitialized() override;
  void handleAllSegments();
  void handleAdjacencySegment(const Key& key);
  bool adjacencySegmentNeedsProtection(const Ptr<const Segment>& segment) const;
  bool isOwn(const Segment& segment) const { return srCorestoreStatus_->isSelfOriginated(segment); }

  void addOrDeletePathConfig(const Key& key) override;
  void addPathConfig(const Segment& segment, Mode mode);
  void deletePathConfig(const Key& key, Mode mode);
  // A default constraint, or via, means that the segment gets no request of this mode.
  Cspf::PathConstraint buildPathConstraint(const Segment& segment, Mode mode);
  Mpls::FibVia getAdjSegProtectedVia(const Segment& segment);

  void trace(Cause cause, const Key& key) const override;
  void trace(Outcome outcome, const Key& key, const TiLfaDedupPathKey& request) const override;
  void traceProcessed(uint32_t segments) const override;

  const Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus_;
};

}  // namespace MplsAgent::TiLfa
