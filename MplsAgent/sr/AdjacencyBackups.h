#pragma once
#include <functional>

#include "MplsAgent/state/DedupTunnelTable.h"
#include "MplsAgent/state/SrContext.h"
#include "platform/kiv/Kiv.h"
#include "platform/kiv/TwoWayRelation.h"

namespace MplsAgent {

// Finds the TI-LFA backups of an IGP's adjacency segments, and calls review() when one may have changed.
//
// tilfa/ has chosen a repair path for the segment, which ends at the Q node. From there the packet needs one more
// label. For an adjacency of this router that is the Q node's label for the neighbour's node segment: the link is lost,
// but the packet still gets to its far end. For a global segment of another router it is the Q node's label for that
// segment.
//
// A Q node's binding table has a binding for every prefix segment of the network, and hardly any of them matters here.
// So neighbour_ and qNodeBinding_ keep what the present backups have read, and a change of anything else costs one
// look-up.
class AdjacencyBackups final : public Kiv::StateMachine {
 public:
  using Segment = Mpls::SegmentRouting::AdjacencySegment;
  using Key = Mpls::SegmentRouting::AdjacencySegmentKey;

  // review(key): the segment's backup has to be computed again.
  AdjacencyBackups(Ptr<const SrIgpContext> srIgpCtx, Ptr<const SrContext> srContext,
                   std::function<void(const Key&)> review);

  // For a segment whose only via is `primary`.
  TiLfa::Backup computeTiLfaTunnelForAdjacencySegment(const Segment& segment, const Mpls::Via& primary);
  // Removes the segment from neighbour_ and qNodeBinding_: it has gone, or its backup is about to be computed again.
  void forget(const Key& key);

 private:
  // A binding in the table of a Q node.
  struct PeerFec {
    Mpls::RouterId peer;
    Mpls::FwdEqvClass fec;
    bool operator==(const PeerFec&) const = default;
    size_t hash() const { return Kiv::hashFields(peer, fec); }
  };

  void handleInitialized() override {}
  void watchRepairs(const Ptr<const TiLfa::AdjSegmentKeyRepairViaMap>& repairs);
  void watchNodeSegments(const Ptr<const TiLfa::RouterToNodeSegmentMapPerAlgo>& nodeSegments);
  void watchPeers(const Ptr<const Mpls::LabelBindingTableColl>& peers);
  void handleRouterNodeSegment(const Mpls::RouterId& router, uint8_t algorithm);
  void handlePeerMplsLabel(const Mpls::RouterId& peer, const Mpls::FwdEqvClass& fec);
  void handlePeerBindingTableDel(const Mpls::RouterId& peer);

  const Ptr<TiLfa::DedupTunnelTable>& dedupTiLfaTunnelTable() const { return srContext_->dedupTiLfaTunnelTable(); }
  // "No label" when the Q node has none.
  Zonet::MplsLabel getQNodeLabelForSelfOriginatedAdjacencySegment(const Segment& segment, const Mpls::RouterId& qNode);
  Zonet::MplsLabel getQNodeLabelForRemoteGlobalAdjacencySegment(const Segment& segment,
                                                                const Mpls::RouterId& qNode) const;

  const Ptr<const SrIgpContext> srIgpCtx_;
  const Ptr<const SrContext> srContext_;
  const std::function<void(const Key&)> review_;
  Kiv::TwoWayRelation<Key, Mpls::RouterId> neighbour_{"adjSegmentNeighbour"};
  Kiv::TwoWayRelation<Key, PeerFec> qNodeBinding_{"adjSegmentQNodeBinding"};
};

}  // namespace MplsAgent
