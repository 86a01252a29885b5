/*
 * Computes the backup of an adjacency segment and tells the owner when to compute it again. A
 * computation goes from the segment to its repair path, then to the Q node's label, and ends in
 * the deduplicated tunnel table. For this router's own segments it notes which neighbour and which
 * binding it read. The watches use these notes to turn a change into the keys to review. The owner
 * calls forget() before each new computation, which then makes fresh notes.
 */
#include "MplsAgent/sr/AdjacencyBackups.h"

#include "platform/kiv/value/Text.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

// Shares its trace module name with the machine that owns this object, so the traces of both
// appear together.
TRACE_MODULE("SrAdjacencyLfibGenSm");

using Mpls::RouterId;
using Zonet::MplsLabel;

// Only sets up the watches. No backup is computed until the owner asks for one.
AdjacencyBackups::AdjacencyBackups(Ptr<const SrIgpContext> srIgpCtx, Ptr<const SrContext> srContext,
                                   std::function<void(const Key&)> review)
    : srIgpCtx_(std::move(srIgpCtx)), srContext_(std::move(srContext)), review_(std::move(review)) {
  for (const Zonet::AddressFamily af : kSrFamilies) {
    watchRepairs(srIgpCtx_->adjSegmentKeyRepairViaMap(af));
    watchNodeSegments(srIgpCtx_->routerToNodeSegmentMapPerAlgo(af));
    watchPeers(srIgpCtx_->plbt(af));
  }
}

// A new RepairIdxStatus has no repair path yet. Its changeNum rises when it has been filled.
void AdjacencyBackups::watchRepairs(const Ptr<const TiLfa::AdjSegmentKeyRepairViaMap>& repairs) {
  using Repairs = TiLfa::AdjSegmentKeyRepairViaMap::repairIdxAttr;
  watch<Repairs, TiLfa::RepairIdxStatus::changeNumAttr>(repairs, [this](const Key& key) { review_(key); });
  // Reports removals only, since `gone` is null for a new entry.
  watch<Repairs>(repairs, [this](const Key& key, const TiLfa::RepairIdxStatus* gone) {
    if (gone) review_(key);
  });
}

void AdjacencyBackups::watchNodeSegments(const Ptr<const TiLfa::RouterToNodeSegmentMapPerAlgo>& nodeSegments) {
  using Algorithms = TiLfa::RouterToNodeSegmentMapPerAlgo::routerToNodeSegmentMapAttr;
  using Routers = TiLfa::RouterToNodeSegmentMap::prefixMapAttr;
  watch<Algorithms, Routers>(
      nodeSegments, [this](uint8_t algorithm, const RouterId& router) { handleRouterNodeSegment(router, algorithm); });
  // A router's entry can stay while its prefixes change. The first prefix may then be another one,
  // and with it the binding that a backup needs.
  watch<Algorithms, Routers, TiLfa::RouterToNodeSegment::prefixAttr>(
      nodeSegments, [this](uint8_t algorithm, const RouterId& router, const Zonet::IpGenPrefix&) {
        handleRouterNodeSegment(router, algorithm);
      });
}

// Ignores a new binding table: it has no bindings yet, and the other two watches report each that comes.
void AdjacencyBackups::watchPeers(const Ptr<const Mpls::LabelBindingTableColl>& peers) {
  using Tables = Mpls::LabelBindingTableColl::bindingTableAttr;
  using Bindings = Mpls::LabelBindingTable::bindingAttr;
  watch<Tables>(peers, [this](const RouterId& peer, const Mpls::LabelBindingTable* gone) {
    if (gone) handlePeerBindingTableDel(peer);
  });
  watch<Tables, Bindings>(
      peers, [this](const RouterId& peer, const Mpls::FwdEqvClass& fec) { handlePeerMplsLabel(peer, fec); });
  watch<Tables, Bindings, Mpls::FecLabelSet::mplsLsAttr>(
      peers, [this](const RouterId& peer, const Mpls::FwdEqvClass& fec, const Mpls::MplsDynamicLabelStack&) {
        handlePeerMplsLabel(peer, fec);
      });
}

void AdjacencyBackups::handleRouterNodeSegment(const RouterId& router, uint8_t algorithm) {
  TRACE_HANDLER(router);
  // The backups read node segments of algorithm 0 only, so changes for other algorithms can't
  // affect them.
  if (algorithm != 0) return;
  for (const Key& key : neighbour_.keys(router)) review_(key);
}

void AdjacencyBackups::handlePeerMplsLabel(const RouterId& peer, const Mpls::FwdEqvClass& fec) {
  // Comes before the trace, so bindings that no backup has read leave no trace output.
  if (!qNodeBinding_.valueHas({peer, fec})) return;
  TRACE_HANDLER("router ID: {}, prefix: {}", peer, fec);
  for (const Key& key : qNodeBinding_.keys({peer, fec})) review_(key);
}

void AdjacencyBackups::handlePeerBindingTableDel(const RouterId& peer) {
  // The relation is indexed by peer and FEC together. With only the peer known, all its links have
  // to be searched.
  for (const auto& [key, binding] : qNodeBinding_.forward()->links())
    if (binding.peer == peer) review_(key);
}

void AdjacencyBackups::forget(const Key& key) {
  // linkIs() adds to what is there. Without this, a segment whose Q node moves from A to B would
  // still be reviewed for changes of A's binding.
  neighbour_.keyDel(key);
  qNodeBinding_.keyDel(key);
}

// The id under which the IGP's tables have the Q node: for IS-IS, its system id with the instance number of the
// segment's owner.
static RouterId qNodeRouterId(const RouterId& qNode, const RouterId& owner) {
  return qNode.protocol == Mpls::Protocol::isis ? RouterId::isis(qNode.isisSystemId(), owner.lblSpaceValue) : qNode;
}

// Each early return gives an empty backup, and the owner then builds the route from the primary
// via alone. What was noted up to that point stays, so a later change can still bring the segment
// back for review.
TiLfa::Backup AdjacencyBackups::computeTiLfaTunnelForAdjacencySegment(const Segment& segment,
                                                                      const Mpls::Via& primary) {
  const Key& key = segment.key();
  TRACE_HANDLER("SID: {} isValue: {} isIpV6: {}", key.sid.number, key.sid.isValue, key.isIpv6);
  const auto repair = srIgpCtx_->adjSegmentKeyRepairViaMap(key.af())->repairIdx(key);
  if (!repair) return {};
  // The repair entry exists before it has a path. The watch on changeNum reports the segment once
  // the path is there.
  if (repair->pqIdx() == Cspf::Lfa::kNoPqIdx) {
    TRACE_DECISION("Invalid repair path index");
    return {};
  }
  const auto repairVia = srIgpCtx_->pqStatus(key.af())->repairViaFind({repair->pqIdx(), 0});
  if (!repairVia) {
    TRACE_DECISION("No repair via with PqIdx {}", repair->pqIdx());
    return {};
  }
  // This converted id serves only for the look-ups of the Q node's label. The tunnel is computed
  // from the repair via as it is.
  const RouterId qNode = qNodeRouterId(repairVia->qNode, segment.rtrid());
  const MplsLabel qNodeLabel = srIgpCtx_->srCorestoreStatus()->isSelfOriginated(segment)
                                   ? getQNodeLabelForSelfOriginatedAdjacencySegment(segment, qNode)
                                   : getQNodeLabelForRemoteGlobalAdjacencySegment(segment, qNode);
  if (!qNodeLabel) {
    TRACE_DECISION("No inner label. src: {} on Q-node {}", segment.rtrid(), repairVia->qNode);
    return {};
  }
  TRACE_DECISION("src: {} primary hop label: {} Q-node label: {}", segment.rtrid(), primary.labelStack.top(),
                 qNodeLabel);
  // The table is needed only from here on, so the returns above also work while there is none.
  LUMO_ASSERT(dedupTiLfaTunnelTable());
  return TiLfa::computeBackup(*dedupTiLfaTunnelTable(), primary, *repairVia, qNodeLabel);
}

MplsLabel AdjacencyBackups::getQNodeLabelForSelfOriginatedAdjacencySegment(const Segment& segment,
                                                                           const RouterId& qNode) {
  TRACE_HANDLER(qNode);
  const Zonet::AddressFamily af = segment.key().af();
  const RouterId neighbour = segment.firstNgbRtrid();
  // Noted before the look-up. If the neighbour has no node segment yet, its arrival then finds
  // this segment through handleRouterNodeSegment().
  neighbour_.linkIs(segment.key(), neighbour);
  const auto nodeSegments = srIgpCtx_->routerToNodeSegmentMapPerAlgo(af)->nodeSegments(0, neighbour);
  const Zonet::IpGenPrefix prefix = nodeSegments ? nodeSegments->firstPrefix() : Zonet::IpGenPrefix();
  if (!prefix) {
    TRACE_DECISION("No node-segment found for {}", neighbour);
    return {};
  }
  // Noted even if the Q node has no table or binding yet. Say Q has none for prefix P: this call
  // returns no label, but {Q, P} is in the relation, so when the binding comes,
  // handlePeerMplsLabel() has the segment reviewed.
  qNodeBinding_.linkIs(segment.key(), {qNode, prefix});
  const auto peers = srIgpCtx_->plbt(af);
  const auto table = peers ? peers->bindingTable(qNode) : nullptr;
  if (!table) {
    TRACE_DECISION("No peer label binding table exists for peer {}", af);
    return {};
  }
  // The loop returns in its first pass, so the top label of the first stack is used. A binding
  // without stacks counts as no binding.
  if (const auto binding = table->binding(prefix))
    for (const Mpls::MplsDynamicLabelStack& stack : binding->mplsLs()) return stack.top();
  TRACE_DECISION("No binding exists for {}", prefix);
  return {};
}

// Makes no notes, unlike the method for own segments. When an SRGB changes, the owner reviews all
// segments of other routers anyway.
MplsLabel AdjacencyBackups::getQNodeLabelForRemoteGlobalAdjacencySegment(const Segment& segment,
                                                                         const RouterId& qNode) const {
  TRACE_HANDLER(qNode);
  const auto block = srIgpCtx_->srMemtabStatus()->globalBlockFind(qNode);
  if (block) return block->mplsLabel(segment.key().sid);
  TRACE_DECISION("No SRGB exists");
  return {};
}

}  // namespace MplsAgent
