/*
 * Starts and stops the fast reroute machines of an IGP's two address families. A change of an
 * enabled flag or of the hardware's label stack size leads to update(), which brings both families
 * in line with the present values instead of reacting to the single change. The request machine is
 * made first; the response machine takes its mappers and the mounted status, and waits for the
 * stack size. On the way down, disable() keeps the highest sequence number in the Family, and the
 * next request machine is given it.
 */
#include "MplsAgent/tilfa/RootSm.h"

#include "MplsAgent/tilfa/CspfRequestSm.h"
#include "MplsAgent/tilfa/CspfResponseSm.h"
#include "MplsAgent/tilfa/TopoDbExportSm.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaRoot");

namespace MplsAgent::TiLfa {

using SrStatus = Mpls::SegmentRouting::Status;
using Zonet::AddressFamily;

static void clear(Memtab::SegmentRouting::ProtectedSegment& protectedSegment) {
  protectedSegment.protectedPfxSegmentDelAll();
  protectedSegment.protectedAdjSegmentDelAll();
}

RootSm::RootSm(Surroundings surroundings, Ptr<SrIgpContext> srIgpCtx, PrefixFecs v4, PrefixFecs v6)
    : surroundings_(std::move(surroundings)),
      srIgpCtx_(std::move(srIgpCtx)),
      cspfClient_(surroundings_.entityManager, surroundings_.cspfClientDir, srIgpCtx_->mplsSource().igpSource),
      v4_{AddressFamily::ipv4, std::move(v4)},
      v6_{AddressFamily::ipv6, std::move(v6)},
      endedTask_(this, surroundings_.scheduler, "TiLfaFamilyEndedTask", [this] {
        // One task serves both families, so both flags fall. update() then enables a family whose
        // fast reroute has come back on meanwhile.
        v4_.ending = v6_.ending = false;
        update();
      }) {
  watch<SrStatus::v4FrrEnabledAttr>(srIgpCtx_->srCorestoreStatus(), [this] { update(); });
  watch<SrStatus::v6FrrEnabledAttr>(srIgpCtx_->srCorestoreStatus(), [this] { update(); });
  watch<Routing::Hardware::Status::nexthopGroupMplsLabelStackSizeAttr>(surroundings_.routingHwStatus,
                                                                       [this] { update(); });
}

RootSm::~RootSm() = default;

// After a crash, the stores still have what the earlier run has published. So srProtectedSegment is emptied until
// segments have repairs again, and update() withdraws the requests of an address family that is off by now.
void RootSm::handleInitialized() {
  TRACE_HANDLER(srIgpCtx_->igpName());
  for (Family* family : {&v4_, &v6_}) {
    // Without a FEC map the family gets no table and no export machine, and handleFrrEnabled()
    // passes over it too.
    if (!family->fecs.fecConfigMap) continue;
    family->mvConfigMemtabTable = Lumo::make<MvConfigMemtabTable>();
    family->topoDbExportSm =
        Kiv::machine<TopoDbExportSm>(surroundings_.entityManager, surroundings_.topoDbExportDir,
                                     srIgpCtx_->mplsSource().igpSource, family->af, family->mvConfigMemtabTable);
  }
  clear(*srIgpCtx_->srProtectedSegment());
  update();
}

void RootSm::handleDelete() {
  TRACE_HANDLER(srIgpCtx_->igpName());
  // Called directly, because update() would keep a family running whose fast reroute is still on.
  disable(v4_);
  disable(v6_);
}

// The steps publish and withdraw, and a reader of that may switch fast reroute and so call update() again. updateRun_
// then repeats the steps after the present ones.
void RootSm::update() {
  updateRun_([this] {
    handleFrrEnabled(v4_);
    handleFrrEnabled(v6_);
    // Comes last, so that a request machine made in this run gets its response machine at once if
    // the stack size is known.
    maybeInstantiateResponseSm();
  });
}

// A family that has been disabled is enabled again only in a later turn. Until then, a reaction that is under way may
// hold one of its machines. If that ended after its successor had started, it would withdraw what the successor has
// published.
void RootSm::handleFrrEnabled(Family& family) {
  if (!family.fecs.fecConfigMap) return;
  const SrStatus& status = *srIgpCtx_->srCorestoreStatus();
  const bool enabled = family.af == AddressFamily::ipv4 ? status.v4FrrEnabled() : status.v6FrrEnabled();
  TRACE_HANDLER(family.af, enabled);
  if (!enabled) {
    // Has to be tested before disable() clears it: only a machine that has run needs the pause. If
    // there was none, the family can be enabled again at once.
    if (family.cspfRequestSm) {
      family.ending = true;
      endedTask_.scheduleTask();
    }
    disable(family);
  } else if (!family.cspfRequestSm && !family.ending) {
    enable(family);
  }
}

void RootSm::enable(Family& family) {
  cspfClient_.addressFamilyIs(family.af);
  const Ptr<Cspf::Config> cspfConfig = cspfClient_.mountConfig(family.af);
  family.cspfStatus = cspfClient_.mountStatus(family.af);
  // cspfRequestSm stays null when a mount fails, so the next update() tries again.
  if (!cspfConfig || !family.cspfStatus) return;
  family.cspfRequestSm = Kiv::machine<CspfRequestSm>(surroundings_.scheduler, family.af, srIgpCtx_, cspfConfig,
                                                     family.cspfStatus, family.highestSeq);
}

void RootSm::disable(Family& family) {
  // The number must be read before the machine is dropped. If it is 9 and the withdrawal returns
  // 8, 9 is kept. Without a machine, the remembered number is compared instead.
  if (family.cspfRequestSm) family.highestSeq = family.cspfRequestSm->highestSeq();
  family.highestSeq = std::max(family.highestSeq, cspfClient_.addressFamilyDel(family.af));
  family.cspfRequestSm = nullptr;
  family.cspfResponseSm = nullptr;
  family.cspfStatus = nullptr;
}

void RootSm::maybeInstantiateResponseSm() {
  if (!surroundings_.routingHwStatus->labelStackSizeKnown()) {
    TRACE_AT(3, "MSD not yet set");
    return;
  }
  for (Family* family : {&v4_, &v6_}) {
    // An existing response machine stays, also when update() runs because the stack size has
    // changed.
    if (!family->cspfRequestSm || family->cspfResponseSm) continue;
    const AddressFamily af = family->af;
    family->cspfResponseSm = Kiv::machine<CspfResponseSm>(
        CspfResponseInputs{.scheduler = surroundings_.scheduler,
                           .af = af,
                           .mplsConfig = surroundings_.mplsConfig,
                           .srMemtabStatus = srIgpCtx_->srMemtabStatus(),
                           .srCorestoreStatus = srIgpCtx_->srCorestoreStatus(),
                           .srProtectedSegment = srIgpCtx_->srProtectedSegment(),
                           .srIgpCtx = srIgpCtx_,
                           .cspfStatus = family->cspfStatus,
                           .fecConfigMap = family->fecs.fecConfigMap,
                           .fecIdInfoTable = family->fecs.fecIdInfoTable,
                           .prefixAlgoKeyPathKeyMapper = family->cspfRequestSm->prefixAlgoKeyPathKeyMapper(),
                           .pqStatus = srIgpCtx_->pqStatus(af),
                           .adjSegmentKeyPathKeyMapper = family->cspfRequestSm->adjSegmentKeyPathKeyMapper(),
                           .adjSegmentKeyRepairViaMap = srIgpCtx_->adjSegmentKeyRepairViaMap(af),
                           .routerToNodeSegmentMapPerAlgo = srIgpCtx_->routerToNodeSegmentMapPerAlgo(af),
                           .mvConfigMemtabTable = family->mvConfigMemtabTable,
                           .plbtRequests = srIgpCtx_->plbtRequests(),
                           .routingHwStatus = surroundings_.routingHwStatus});
  }
}

void withdrawLeftovers(const Surroundings& surroundings, Cspf::IgpSource igp,
                       Memtab::SegmentRouting::ProtectedSegment& protectedSegment) {
  // Comes before the check, so that the segments are emptied also for an IGP that the CSPF client
  // doesn't serve.
  clear(protectedSegment);
  if (!CspfClient::serves(igp)) return;
  const CspfClient client(surroundings.entityManager, surroundings.cspfClientDir, igp);
  for (const AddressFamily af : kSrFamilies) client.addressFamilyDel(af);
}

}  // namespace MplsAgent::TiLfa
