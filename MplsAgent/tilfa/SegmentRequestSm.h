#pragma once
#include <optional>

#include "MplsAgent/state/SrContext.h"
#include "MplsAgent/tilfa/NeighbourReaderSm.h"
#include "MplsAgent/tilfa/PathKeyMapper.h"
#include "platform/kiv/TwoWayRelation.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent::TiLfa {
// Keeps the requests of one kind of segments, in one IGP and address family, in line with their primary next hops.
//
// Reactions only queue segments. A review works out the segment's requests anew, and notes in fecs_ and nextHops_ which
// adjacency of the FIB and which next hop's router it has read; a change of either then finds its segments without a
// search.
template <class SegmentKey>
class SegmentRequestSm : public NeighbourReaderSm {
 protected:
  using Mode = Mpls::SegmentRouting::FrrProtectionMode;

  SegmentRequestSm(const Ptr<Zok::TaskScheduler>& scheduler, const std::string& name, Zonet::AddressFamily af,
                   Ptr<const SrIgpContext> srIgpCtx, Ptr<PathKeyMapper<SegmentKey>> mapper,
                   Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable);

  // Brings the segment's requests in line, by requestIs().
  virtual void addOrDeletePathConfig(const SegmentKey& key) = 0;

  // The trace has another text for prefix segments than for adjacency segments.
  enum class Cause { fecChange, nextHopRouter };
  enum class Outcome { kept, added, deleted };
  virtual void trace(Cause cause, const SegmentKey& key) const = 0;
  virtual void trace(Outcome outcome, const SegmentKey& key, const TiLfaDedupPathKey& request) const = 0;
  virtual void traceProcessed(uint32_t segments) const = 0;

  void queue(const SegmentKey& key);
  // For a segment that needs no protection: queues it only if it has requests to withdraw, or may be getting one in the
  // review under way. Returns whether it is queued.
  bool queueIfRequested(const SegmentKey& key);

  // For reviews. True while the FIB has no vias for the adjacency. Until it has, the segment's label route keeps its
  // former next hop, and so the segment needs its former requests.
  bool waitsForFib(const SegmentKey& key, Memtab::Fib::FecId fecId);
  // findFec() returns null when the FIB has no such adjacency, findRouter() the empty id when the IGP names no router.
  const Memtab::Fib::Fec* findFec(const SegmentKey& key, Memtab::Fib::FecId fecId);
  Mpls::RouterId findRouter(const SegmentKey& key, const Mpls::FibVia& via);
  // Default `content` withdraws the segment's request of that mode. A request whose content is unchanged keeps its id,
  // and with it its answer.
  void requestIs(const SegmentKey& key, Mode mode, const TiLfaDedupKeyContent& content);

  const Zonet::AddressFamily af_;
  const Ptr<const SrIgpContext> srIgpCtx_;
  Zok::WalkQueue walks_;

 private:
  void handleDelete() override { mapper_->delAllPathConfigInfo(); }
  void handleFecChange(Memtab::Fib::FecId fecId);
  void handleFibViaToId(const Zonet::IpGenAddr& nextHop);
  void review(const SegmentKey& key);
  void forget(const SegmentKey& key);

  const Ptr<PathKeyMapper<SegmentKey>> mapper_;
  const Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable_;
  Kiv::TwoWayRelation<SegmentKey, Memtab::Fib::FecId> fecs_{"fecRouteList"};
  Kiv::TwoWayRelation<SegmentKey, Zonet::IpGenAddr> nextHops_{"nextHops"};
  Zok::ReviewQueue<SegmentKey> reviewQueue_;
  std::optional<SegmentKey> underReview_;
};

// Adds the segment's setting for the links that share a risk with the protected link: whether the path must avoid them.
void addSrlgSettings(Cspf::PathConstraint& constraint, Mpls::SegmentRouting::ProtectionSrlg srlg);

}  // namespace MplsAgent::TiLfa
