#include "MplsAgent/sr/SrAdjacencyLfibGenSm.h"

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SrAdjacencyLfibGenSm");

using Mpls::RouteKey;
using Zonet::AddressFamily;
using Zonet::MplsLabelAction;
using CorestoreStatus = Mpls::SegmentRouting::Status;

static constexpr Mpls::RouteMetric kRouteMetric = 1;
// How long a route with a backup stays after its neighbour's SRGB has gone. If the neighbour has failed, the segment
// gets another next hop in that time.
static constexpr Kiv::Seconds kLostSrgbDelay = 5;

SrAdjacencyLfibGenSm::SrAdjacencyLfibGenSm(const Ptr<Zok::TaskScheduler>& scheduler, Ptr<const SrIgpContext> srIgpCtx,
                                           Ptr<const Routing::Hardware::Status> routingHwStatus,
                                           const Ptr<const SrContext>& srContext)
    : srIgpCtx_(std::move(srIgpCtx)),
      corestoreStatus_(srIgpCtx_->srCorestoreStatus()),
      memtabStatus_(srIgpCtx_->srMemtabStatus()),
      adjacencies_(srIgpCtx_->adjacencies()),
      routingHwStatus_(std::move(routingHwStatus)),
      lfibNumbers_(srContext->lfibNumbers()),
      v4LfibWriter_(Mpls::lfibWriterFactory(srIgpCtx_->adjLfib(AddressFamily::ipv4))),
      v6LfibWriter_(Mpls::lfibWriterFactory(srIgpCtx_->adjLfib(AddressFamily::ipv6))),
      backups_(Kiv::machine<AdjacencyBackups>(srIgpCtx_, srContext,
                                              [this](const Key& key) { handleAdjacencySegment(key); })),
      review_(this, scheduler, "SrAdjacencyLfibGenSm", [this](const Key& key) { processAdjacencySegment(key); }),
      lostSrgbTask_(this, scheduler, "SrAdjacencyLfibGenSm-lostSrgb", [this] { reviewSegmentsThatReadSrgbs(); }),
      walks_(this, scheduler, "SrAdjacencyLfibGenSm") {
  watchSegments();
  watch<CorestoreStatus::srgbAttr>(corestoreStatus_, [this] { handleLocalLabelRange(); });
  watch<CorestoreStatus::routerIdAttr>(corestoreStatus_, [this](const Mpls::RouterId&) { handleAdjacencySegment(); });
  follow<CorestoreStatus::nhIpTableAttr>(corestoreStatus_, [this](const auto& now, const auto&) {
    watch<Mpls::IntfIpToRouterIdMappingTable::fibViaToIdAttr>(
        now, [this](const Mpls::FibVia& nextHop) { handleFibViaToId(nextHop); });
    if (reacts()) handleNhIpTable();
  });
  watch<Memtab::SegmentRouting::Status::globalBlockAttr>(
      memtabStatus_, [this](const Mpls::RouterId& router) { handlePeerLabelRange(router); });
  for (const auto& table : adjacencies_.tables())
    watch<Memtab::Fib::AdjacencyTable::fecAttr>(table, [this](const FecId& fecId) { processFecId(fecId); });
  watch<Routing::Hardware::Status::lfibOptimizationSupportedAttr>(routingHwStatus_,
                                                                  [this] { handleAdjacencySegment(); });
}

void SrAdjacencyLfibGenSm::watchSegments() {
  using Segments = CorestoreStatus::adjacencySegmentAttr;
  const auto changed = [this](const Key& key) { handleAdjacencySegment(key); };
  const auto memberChanged = [this](const Key& key, const auto&) { handleAdjacencySegment(key); };
  watch<Segments>(corestoreStatus_, changed);
  watch<Segments, Segment::nexthopAttr>(corestoreStatus_, memberChanged);
  watch<Segments, Segment::ngbRtridAttr>(corestoreStatus_, memberChanged);
  watch<Segments, Segment::rtridAttr>(corestoreStatus_, changed);
  watch<Segments, Segment::flagsAttr>(corestoreStatus_, changed);
  watch<Segments, Segment::fecIdAttr>(corestoreStatus_, changed);
  watch<Segments, Segment::initializedAttr>(corestoreStatus_, changed);
}

// Routes of an earlier adjacency LFIB may still be in the output LFIBs. If a new via got the number of an old one, the
// packets of these routes would leave over the wrong link. So LfibNumbers has the new LFIB go on after the old numbers.
void SrAdjacencyLfibGenSm::handleInitialized() {
  TRACE_HANDLER();
  TRACE_DECISION("Cleaning up remnant routes .. ");
  for (const AddressFamily af : kSrFamilies) {
    getLfibWriter(af).lfibRouteDelAll();
    lfibNumbers_->handleLfibBegin(srIgpCtx_->mplsSource().adj(af), getLfibWriter(af).lfib());
  }
  TRACE_DECISION("Resynchronizing adjacency segments.. ");
  for (const Segment& segment : corestoreStatus_->adjacencySegment()) addRoute(segment);
}

// The backups' tunnels are removed only when routes_ is destroyed. A reader of the tunnel table may then change a table
// that backups_ watches. So backups_ is muted first, or it would call this machine, which is half destroyed.
void SrAdjacencyLfibGenSm::handleDelete() {
  backups_->hasNotificationActiveIs(false);
  for (const AddressFamily af : kSrFamilies)
    lfibNumbers_->handleLfibEnd(srIgpCtx_->mplsSource().adj(af), getLfibWriter(af).lfib());
}

void SrAdjacencyLfibGenSm::handleAdjacencySegment(const Key& key) {
  TRACE_HANDLER(key.sid.number);
  const auto segment = corestoreStatus_->adjacencySegment(key);
  if (segment && !segment->initialized())
    TRACE_DECISION("skip");
  else
    review_.add(key);
}

void SrAdjacencyLfibGenSm::handleAdjacencySegment() {
  TRACE_HANDLER();
  walks_.addOnce(corestoreStatus_->adjacencySegment(),
                 [this](const Segment& segment) { handleAdjacencySegment(segment.key()); });
}

// Removes the routes for labels of the old SRGB at once, also for segments that have just been removed and still wait
// in review_: in the new SRGB, these labels may stand for other segments.
void SrAdjacencyLfibGenSm::handleLocalLabelRange() {
  TRACE_HANDLER();
  TRACE_DECISION("new label {}", corestoreStatus_->srgb());
  for (const Route& route : Kiv::Range<Kiv::Collection<Route>>(routes_))
    if (!route.k.sid.isValue) delRoute(route.k);
  reviewSegmentsThatReadSrgbs();
}

void SrAdjacencyLfibGenSm::handlePeerLabelRange(const Mpls::RouterId& router) {
  TRACE_HANDLER(router);
  TRACE_DECISION("new label {}", memtabStatus_->globalBlock(router).labelRange);
  reviewSegmentsThatReadSrgbs();
}

// SRGBs are read for the segments whose SID is an index, and for all segments of other routers: the backup of another
// router's segment needs the SRGB of its Q node, even when the SID is a label value.
void SrAdjacencyLfibGenSm::reviewSegmentsThatReadSrgbs() {
  walks_.addOnce(corestoreStatus_->adjacencySegment(), [this](const Segment& segment) {
    if (!segment.key().sid.isValue || !corestoreStatus_->isSelfOriginated(segment))
      handleAdjacencySegment(segment.key());
  });
}

void SrAdjacencyLfibGenSm::handleNhIpTable() {
  TRACE_HANDLER();
  walks_.addOnce(corestoreStatus_->adjacencySegment(), [this](const Segment& segment) {
    if (!corestoreStatus_->isSelfOriginated(segment)) handleAdjacencySegment(segment.key());
  });
}

// A next hop that loses its router changes nothing: the IGP is about to take it out of the FIB.
void SrAdjacencyLfibGenSm::handleFibViaToId(const Mpls::FibVia& nextHop) {
  TRACE_HANDLER(nextHop);
  const auto& nhIpTable = corestoreStatus_->nhIpTable();
  const Mpls::RouterId* router = nhIpTable ? nhIpTable->fibViaToIdFind(nextHop) : nullptr;
  if (!router) return;
  TRACE_DECISION("added mapped systemId: {}", *router);
  for (const Key& key : nexthopAdjSegment_.keys(nextHop.nextHop)) handleAdjacencySegment(key);
}

void SrAdjacencyLfibGenSm::processFecId(FecId fecId) {
  TRACE_HANDLER(fecId);
  for (const Key& key : fecAdjSegment_.keys(fecId)) handleAdjacencySegment(key);
}

void SrAdjacencyLfibGenSm::processAdjacencySegment(const Key& key) {
  TRACE_HANDLER(key.sid.number);
  fecAdjSegment_.keyDel(key);
  nexthopAdjSegment_.keyDel(key);
  backups_->forget(key);
  if (const auto segment = corestoreStatus_->adjacencySegment(key))
    addRoute(*segment);
  else
    delRoute(key);
}

static void traceTunnelDel(const Mpls::SegmentRouting::AdjacencySegmentKey& key) {
  TRACE_DECISION("Deleting TI-LFA tunnel. isValue: {}, isIpv6: {}", key.sid.isValue, key.isIpv6);
}

void SrAdjacencyLfibGenSm::addRoute(const Segment& segment) {
  const Key& key = segment.key();
  TRACE_HANDLER(key.sid.number);
  if (srIgpCtx_->mplsSource().adj(key.af()) == Mpls::LFib::Source::none) {
    TRACE_DECISION("{} has no adjacency segments of {}", srIgpCtx_->igpName(), key.af());
    return;
  }
  const Zonet::MplsLabel label = corestoreStatus_->srgb().label(key.sid);
  if (!label) {
    TRACE_DECISION("null label, index out of range, skip processing for sid: .{}", key.sid.number);
    return;
  }
  if (segment.fecId()) {  // noted before viasOf() reads the adjacency, so that no change of it is missed
    TRACE_DECISION("fecId: {}", segment.fecId());
    fecAdjSegment_.linkIs(key, segment.fecId());
  }
  const AdjacencyVias vias = viasOf(segment);
  for (const Zonet::IpGenAddr& nextHop : vias.dependsOn) {
    TRACE_DECISION("nextHop: {}", nextHop);
    nexthopAdjSegment_.linkIs(key, nextHop);
  }
  if (!vias.viaSet) TRACE_DECISION("No vias");
  const TiLfa::Backup backup =
      vias.viaSet.vias() == 1 ? backups_->computeTiLfaTunnelForAdjacencySegment(segment, *vias.viaSet.via().begin())
                              : TiLfa::Backup();
  // A reader of the tunnel table may have changed the SRGB when the backup's tunnel came. The segment is then in
  // review_ again.
  if (label != corestoreStatus_->srgb().label(key.sid)) return;
  if (segment.fecId() && !backup && !fecExists(segment.fecId())) {
    TRACE_DECISION("FEC doesnt exist");
    return;
  }
  if (!vias.viaSet) {
    if (outlastsItsNeighbour(segment, vias))
      TRACE_DECISION("protected next hop lost");
    else
      delRoute(key);
    return;
  }

  const auto before = routes_.take(key);  // holds the former tunnel until the route no longer leads into it
  routes_.insert({key, label, backup.tunnel});
  if (before && before->dedupTiLfaTunnel && !backup) traceTunnelDel(key);
  getLfibWriter(key.af()).lfibRouteIs(buildRoute(segment, label, vias, backup));
}

// True while another router's segment is protected, and still has the next hop that its route's tunnel protects, but
// the neighbour there is no longer known. If only its SRGB has gone, this holds for kLostSrgbDelay.
bool SrAdjacencyLfibGenSm::outlastsItsNeighbour(const Segment& segment, const AdjacencyVias& vias) {
  const bool fastReroute = segment.key().isIpv6 ? corestoreStatus_->v6FrrEnabled() : corestoreStatus_->v4FrrEnabled();
  Route* route = routes_.find(segment.key());
  if (!fastReroute || segment.protectionMode() == Mpls::SegmentRouting::FrrProtectionMode::none || !route ||
      !route->dedupTiLfaTunnel)
    return false;
  const Tunnel::TunnelTable::MplsVia& primary = route->dedupTiLfaTunnel->tunnelEntry().via;
  if (!std::ranges::count(vias.dependsOn, primary.nextHop)) return false;
  const Mpls::RouterId neighbour =
      corestoreStatus_->routerIdFromVia({.nextHop = primary.nextHop, .intf = primary.intf});
  if (!neighbour) return true;
  if (memtabStatus_->globalBlockHas(neighbour)) return false;
  const Kiv::Seconds now = lostSrgbTask_.taskScheduler()->currentTime();
  route->end = std::min(route->end, now + kLostSrgbDelay);
  if (route->end <= now) return false;
  lostSrgbTask_.scheduleTaskLowestDelay(route->end - now);
  return true;
}

void SrAdjacencyLfibGenSm::delRoute(const Key& key) {
  TRACE_HANDLER(key.sid.number);
  const auto route = routes_.take(key);
  if (!route) return;
  if (route->dedupTiLfaTunnel) traceTunnelDel(key);
  getLfibWriter(key.af()).lfibRouteDel(RouteKey::fromLabel(route->label));
}

AdjacencyVias SrAdjacencyLfibGenSm::viasOf(const Segment& segment) const {
  if (!segment.fecId()) return buildMplsViaSetFromNexthops(*corestoreStatus_, *memtabStatus_, segment);
  const Memtab::Fib::Fec* fec = adjacencies_.find(segment.fecId());
  return fec ? buildMplsViaSetFromFec(*corestoreStatus_, *memtabStatus_, segment, *fec) : AdjacencyVias();
}

// Whether the FIB has the adjacency, and has filled it. Where the FIB has a table for each address family, only
// adjacencies of the kinds IPv4 and IPv6 count (see FecId).
bool SrAdjacencyLfibGenSm::fecExists(FecId fecId) const {
  const bool plain = fecId.value < FecId::tunnelIdToFecId(0).value;
  if (!fecId.isValid() || (!plain && !adjacencies_.forwardingGenStatus)) return false;
  const Memtab::Fib::Fec* fec = adjacencies_.find(fecId);
  return fec && !fec->via.empty();
}

bool SrAdjacencyLfibGenSm::adjSegFecHasUcmpEligible(const Segment& segment) const {
  const Memtab::Fib::Fec* fec = adjacencies_.forwardingGenStatus ? adjacencies_.find(segment.fecId()) : nullptr;
  return fec && fec->ucmpEligible;
}

Mpls::ConsolidatedLfibRoute SrAdjacencyLfibGenSm::buildRoute(const Segment& segment, Zonet::MplsLabel label,
                                                             const AdjacencyVias& vias,
                                                             const TiLfa::Backup& backup) const {
  Mpls::ConsolidatedLfibRoute route{
      RouteKey::fromLabel(label), srIgpCtx_->mplsSource().adj(segment.key().af()), {}, kRouteMetric};
  if (routingHwStatus_->lfibOptimizationSupported() && segment.fecId() && vias.uniform) {
    TRACE_DECISION("add optimized lfib route");
    const Mpls::Via& first = backup ? backup.bypassVia : *vias.viaSet.via().begin();
    route.extFecViaIs(
        {.fecId = backup ? FecId::tunnelIdToFecId(backup.tunnel->tunnelId().value) : segment.fecId(),
         .labelAction = first.labelAction == MplsLabelAction::pop ? MplsLabelAction::pop : MplsLabelAction::forward});
    return route;
  }
  TRACE_DECISION("add unoptimized lfib route");
  if (backup) {
    route.mplsViaIs(Mpls::LfibMplsVia::of(backup.bypassVia));
  } else {
    route.ucmp = adjSegFecHasUcmpEligible(segment);
    for (const Mpls::Via& via : vias.viaSet.via()) route.mplsViaIs(Mpls::LfibMplsVia::of(via));
  }
  return route;
}

Mpls::LfibWriter& SrAdjacencyLfibGenSm::getLfibWriter(AddressFamily af) const {
  return af == AddressFamily::ipv4 ? *v4LfibWriter_ : *v6LfibWriter_;
}

}  // namespace MplsAgent
