#pragma once
#include "MplsAgent/sr/AdjacencyBackups.h"
#include "MplsAgent/sr/AdjacencyVias.h"
#include "platform/mpls/writer/LfibWriter.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Keeps a label route for each adjacency segment of one IGP, in the IGP's adjacency LFIB of the segment's family.
//
// A change only puts the segments that it concerns into a queue. Their review finds the vias (AdjacencyVias.h), for a
// single via a backup (AdjacencyBackups.h), writes the route, and notes which adjacency of the FIB and which next hops
// it depends on.
//
// A route stays as it is while its segment is not `initialized` and while the FIB lacks its adjacency. A route with a
// backup also stays when the neighbour behind its next hop is no longer known, until the segment has another next hop
// or is removed: meanwhile the backup carries the packets.
//
// The routes are written within the machine's start. They stay when it ends, but the tunnels of their backups go.
class SrAdjacencyLfibGenSm final : public Kiv::StateMachine {
 public:
  // srIgpCtx must have all its tables already.
  SrAdjacencyLfibGenSm(const Ptr<Zok::TaskScheduler>& scheduler, Ptr<const SrIgpContext> srIgpCtx,
                       Ptr<const Routing::Hardware::Status> routingHwStatus, const Ptr<const SrContext>& srContext);

 private:
  using Segment = Mpls::SegmentRouting::AdjacencySegment;
  using Key = Mpls::SegmentRouting::AdjacencySegmentKey;
  using FecId = Memtab::Fib::FecId;

  // A route that stands in an LFIB. It and its tunnel come and go together.
  struct Route {
    Key k;
    Zonet::MplsLabel label;
    Ptr<const TiLfa::DedupTunnel> dedupTiLfaTunnel;
    Kiv::Seconds end = Kiv::kNever;  // when the route goes, as its neighbour has no SRGB any more
    const Key& key() const { return k; }
  };

  void watchSegments();
  void handleInitialized() override;
  void handleDelete() override;

  void handleAdjacencySegment(const Key& key);
  // The same for all segments.
  void handleAdjacencySegment();
  void handleLocalLabelRange();
  void handlePeerLabelRange(const Mpls::RouterId& router);
  void reviewSegmentsThatReadSrgbs();
  void handleNhIpTable();
  void handleFibViaToId(const Mpls::FibVia& nextHop);
  void processFecId(FecId fecId);

  void processAdjacencySegment(const Key& key);
  void addRoute(const Segment& segment);
  void delRoute(const Key& key);
  bool outlastsItsNeighbour(const Segment& segment, const AdjacencyVias& vias);
  AdjacencyVias viasOf(const Segment& segment) const;
  bool fecExists(FecId fecId) const;
  bool adjSegFecHasUcmpEligible(const Segment& segment) const;
  Mpls::ConsolidatedLfibRoute buildRoute(const Segment& segment, Zonet::MplsLabel label, const AdjacencyVias& vias,
                                         const TiLfa::Backup& backup) const;
  Mpls::LfibWriter& getLfibWriter(Zonet::AddressFamily af) const;

  const Ptr<const SrIgpContext> srIgpCtx_;
  const Ptr<const Mpls::SegmentRouting::Status> corestoreStatus_;
  const Ptr<const Memtab::SegmentRouting::Status> memtabStatus_;
  const Memtab::Fib::Adjacencies adjacencies_;
  const Ptr<const Routing::Hardware::Status> routingHwStatus_;
  const Ptr<LfibNumbers> lfibNumbers_;
  const Ptr<Mpls::LfibWriter> v4LfibWriter_, v6LfibWriter_;
  const Ptr<AdjacencyBackups> backups_;

  Kiv::Collection<Route> routes_;
  Kiv::TwoWayRelation<Key, FecId> fecAdjSegment_{"fecAdjSegment"};
  // By address alone, which is all that a next hop over a tunnel has in common with its entry in nhIpTable.
  Kiv::TwoWayRelation<Key, Zonet::IpGenAddr> nexthopAdjSegment_{"nexthopAdjSegment"};
  Zok::ReviewQueue<Key> review_;
  Zok::TimerTask lostSrgbTask_;  // due at the first Route::end
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
