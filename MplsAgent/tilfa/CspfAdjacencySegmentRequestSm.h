#pragma once
#include "MplsAgent/tilfa/SegmentRequestSm.h"

namespace MplsAgent::TiLfa {

// The requests of the adjacency segments of IS-IS that may be protected. One of this router asks for another way to the
// neighbour across the link; a global one of another router for another way to that router.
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
  // These give the default when there is nothing to ask for.
  Cspf::PathConstraint buildPathConstraint(const Segment& segment, Mode mode);
  Mpls::FibVia getAdjSegProtectedVia(const Segment& segment);

  void trace(Cause cause, const Key& key) const override;
  void trace(Outcome outcome, const Key& key, const TiLfaDedupPathKey& request) const override;
  void traceProcessed(uint32_t segments) const override;

  const Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus_;
};

}  // namespace MplsAgent::TiLfa
