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
// Whatever changes only puts segments up for review. A review finds the vias (AdjacencyVias.h), for a single one a
// backup (AdjacencyBackups.h), writes the route, and notes on which adjacency of the FIB and which next hops it rests.
//
// A route stays as it is while its segment is not `initialized` and while the FIB lacks its adjacency. One that has a
// backup also outlives the neighbour behind its next hop, until the segment has another next hop or goes: the backup is
// there for that time.
//
// The routes are written when the machine has started. They stay at its end; the tunnels of their backups don't.
class SrAdjacencyLfibGenSm final : public Kiv::StateMachine {
 public:
  // The IGP's context is set up, and stays so.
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
    const Key& key() const { return k; }
  };

  void watchSegments();
  void handleInitialized() override;
  void handleDelete() override;

  void handleAdjacencySegment(const Key& key);
  // All of them.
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
  bool hasLostProtectedHop(const Key& key, const AdjacencyVias& vias) const;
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
  Zok::ReviewQueue<Mpls::RouterId> lostSrgbs_;  // whose they were, for as long as a protected route outlasts them
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
