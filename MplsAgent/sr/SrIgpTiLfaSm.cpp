/*
 * Keeps one IGP's TI-LFA root machine in step with what it depends on. The start and both watches
 * lead to updateTiLfaSms(), which reads the context and the label sources afresh, so the order in
 * which they appear doesn't matter. A timer runs beside this and withdraws an earlier run's
 * leftovers unless the root machine has been started first. makeDedupTiLfaTunnelTable() stands
 * apart: it reads routes and tunnels already in shared memory and reports each tunnel that they
 * lead into.
 */
#include "MplsAgent/sr/SrIgpTiLfaSm.h"

#include "MplsAgent/sr/SrPublishedTablesSm.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SegmentRoutingSm");

using Mpls::LFib::Source;

SrIgpTiLfaSm::SrIgpTiLfaSm(const SrIgpMplsSource& igp, const SrInputs& inputs)
    : igp_(igp),
      srContext_(inputs.srContext),
      lfibGenSourceColl_(inputs.lfibGenSourceColl),
      surroundings_{inputs.memtab.store(),  inputs.scheduler,     inputs.mplsConfig,
                    inputs.routingHwStatus, inputs.cspfClientDir, inputs.topoDbExportDir},
      leftoverTask_(this, inputs.scheduler, inputs.sweepGate, "TiLfaLeftoverTask", [this] { withdrawLeftovers(); }) {
  watch<SrContext::srIgpCtxAttr>(srContext_, [this](const std::string& igpName) {
    if (igpName == igp_.igpName) updateTiLfaSms();
  });
  watch<LfibGenSourceColl::lfibGenAttr>(lfibGenSourceColl_, [this](Source source) {
    if (source == igp_.v4Pfx || source == igp_.v6Pfx) updateTiLfaSms();
  });
}

void SrIgpTiLfaSm::handleInitialized() {
  // Comes before the update, which stops the timer if context and sources are already there. In
  // the other order the timer would be started after the set-up and go off beside a running root
  // machine.
  leftoverTask_.start(Zok::kSweepDelay);
  updateTiLfaSms();
}

void SrIgpTiLfaSm::updateTiLfaSms() {
  TRACE_HANDLER();
  const auto ctx = srContext_->srIgpCtx(std::string(igp_.igpName));
  const TiLfa::PrefixFecs v4 = prefixFecs(igp_.v4Pfx), v6 = prefixFecs(igp_.v6Pfx);
  // An IGP without IPv6 has the default Source as its v6Pfx, so its IPv4 source alone is enough.
  // For the others both bundles have to be on, since prefixFecs() gives null maps for a source
  // that is off.
  const bool sourcesOn = v4.fecConfigMap && (v6.fecConfigMap || igp_.v6Pfx == Source{});
  if (ctx && sourcesOn && TiLfa::CspfClient::serves(igp_.igpSource)) {
    leftoverTask_.stop();
    tiLfaRootSm_.ensure(surroundings_, ctx, v4, v6);
  } else {
    tiLfaRootSm_.drop();
  }
}

TiLfa::PrefixFecs SrIgpTiLfaSm::prefixFecs(Source source) const {
  const auto bundle = lfibGenSourceColl_->lfibGen(source);
  return bundle ? TiLfa::PrefixFecs{bundle->fecConfigMap(), bundle->fecIdInfoTable()} : TiLfa::PrefixFecs();
}

void SrIgpTiLfaSm::withdrawLeftovers() {
  TRACE_HANDLER();
  const auto protectedSegment =
      surroundings_.entityManager->entity<Memtab::SegmentRouting::ProtectedSegment>(igp_.protectedSegmentPath());
  if (protectedSegment) TiLfa::withdrawLeftovers(surroundings_, igp_.igpSource, *protectedSegment);
}

Kiv::Ptr<TiLfa::DedupTunnelTable> makeDedupTiLfaTunnelTable(const SrInputs& inputs) {
  using Tunnel::TunnelTable::IgpTunnelTable;
  auto tunnels = Lumo::make<TiLfa::DedupTunnelTable>(inputs.tiLfaTunnelTable);
  const auto handleIntf = [&](Zonet::IntfId intf) {
    tunnels->handleLeftover({Zonet::DynamicTunnelIntfId::tunnelId(intf)});
  };
  Mpls::LfibStatus::mplsViaAttr::forEach(*inputs.transitLfib, [&](const auto& via) { handleIntf(via.intf); });
  Mpls::LfibStatus::extFecViaAttr::forEach(*inputs.transitLfib,
                                           [&](const auto& via) { tunnels->handleLeftover({via.fecId.tunnelId()}); });
  const Tunnel::TunnelTable::TunnelTableMounter mounter(inputs.memtab.store());
  for (const SrIgpMplsSource& igp : kSrIgps)
    for (const auto id : {igp.tunnelTableId, igp.flexAlgoTunnelTableId})
      if (const auto table = Lumo::cast<IgpTunnelTable>(mounter.find(id)))
        IgpTunnelTable::entryAttr::forEach(*table, [&](const auto& entry) {
          for (const auto& via : entry.via) handleIntf(via.intf);
        });
  return tunnels;
}

}  // namespace MplsAgent
