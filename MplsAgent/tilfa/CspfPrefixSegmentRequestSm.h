#pragma once
#include "MplsAgent/tilfa/SegmentRequestSm.h"
#include "platform/srstatus/PrefixSegments.h"

namespace MplsAgent::TiLfa {

// The requests of the prefix segments. A segment that needs protection and has exactly one next hop requests a path
// that avoids the link to this next hop, and under node protection also a path that avoids the router behind it. While
// the segment's route is deferred against microloops, the segment keeps the requests that it has.
class CspfPrefixSegmentRequestSm final : public SegmentRequestSm<Mpls::SegmentRouting::PrefixAlgoKey> {
 public:
  CspfPrefixSegmentRequestSm(const Ptr<Zok::TaskScheduler>& scheduler, Zonet::AddressFamily af,
                             const Ptr<const SrIgpContext>& srIgpCtx, Ptr<PrefixAlgoKeyPathKeyMapper> mapper,
                             Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable);

 private:
  using Key = Mpls::SegmentRouting::PrefixAlgoKey;
  using Segment = Memtab::SegmentRouting::PrefixSegmentWithAlgo;

  void handleInitialized() override;
  void handlePrefixSegment(const Key& key);
  void handleFlexAlgoConstraint(const Memtab::SegmentRouting::LevelAlgoInstNumKey& key);

  void addOrDeletePathConfig(const Key& key) override;
  void addPathConfig(const Segment& segment, Mode mode);
  void deletePathConfig(const Key& key, Mode mode);
  Cspf::Destination destination(const Segment& segment) const;
  // A default constraint means that the segment gets no request of this mode.
  Cspf::PathConstraint buildPathConstraint(const Segment& segment, Mode mode);
  Cspf::PathConstraint fillPathConstraint(const Segment& segment, Mode mode, const Mpls::FibVia& via,
                                          const Cspf::TopoId& topoId);
  std::optional<Cspf::PathConstraint> algorithmConstraint(const Segment& segment, const Cspf::TopoId& topoId) const;

  void trace(Cause cause, const Key& key) const override;
  void trace(Outcome outcome, const Key& key, const TiLfaDedupPathKey& request) const override;
  void traceProcessed(uint32_t segments) const override;

  const Ptr<const Memtab::SegmentRouting::Status> srMemtabStatus_;
  const Memtab::SegmentRouting::PrefixSegments segments_;
};

}  // namespace MplsAgent::TiLfa
