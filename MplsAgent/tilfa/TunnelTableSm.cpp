/*
 * Clears away the backup tunnels of an earlier run in steps, as the routes that lead into them
 * disappear. At the start and at each sweep, tunnelsInUse collects the tunnels still referred to,
 * and the DedupTunnelTable removes the other stale ones. The timer runs again only while stale
 * tunnels are left, so a pending timer also means that there may be some to remove.
 */
#include "MplsAgent/tilfa/TunnelTableSm.h"

namespace MplsAgent::TiLfa {

using Tunnel::TunnelTable::IgpTunnelTable;
using Tunnel::TunnelTable::TunnelId;
using Tunnel::TunnelTable::TunnelType;

// The other sweeps come first. They remove the label routes and the IGPs' tunnels that still lead into backup tunnels.
static constexpr Kiv::Seconds kDelay = Zok::kSweepDelay + 5;

TunnelTableSm::TunnelTableSm(Inputs inputs, Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnelTable,
                             Ptr<SrContext> srContext, Ptr<Zok::TaskScheduler> scheduler, Ptr<Zok::SweepGate> sweepGate)
    : in_(std::move(inputs)),
      tunnels_(Lumo::make<DedupTunnelTable>(std::move(tiLfaTunnelTable), in_.cleanup)),
      srContext_(std::move(srContext)),
      staleTunnelsTask_(this, std::move(scheduler), std::move(sweepGate), "TiLfaStaleTunnelsTask",
                        [this] { sweep(); }) {
  watch<Mpls::Config::mplsRoutingAttr>(in_.mplsConfig, [this] { handleMplsRouting(); });
}

void TunnelTableSm::handleInitialized() {
  const DedupTunnelTable::TunnelIds inUse = tunnelsInUse();
  // Numbers in use are set aside before the table goes into the SrContext, where others can reach
  // it to add tunnels.
  tunnels_->skipNumbersOf(inUse);
  tunnels_->removeStaleTunnels(inUse);
  srContext_->dedupTiLfaTunnelTableIs(tunnels_);
  staleTunnelsTask_.start(kDelay);
  // MPLS may be off already. This has to follow the start of the timer, since the handler does
  // nothing unless the timer is pending.
  handleMplsRouting();
}

void TunnelTableSm::handleMplsRouting() {
  if (in_.mplsConfig->mplsRouting() || !staleTunnelsTask_.pending()) return;
  staleTunnelsTask_.stop();
  tunnels_->removeStaleTunnels();
}

void TunnelTableSm::sweep() {
  // Without stale tunnels there is nothing to keep, which spares the walk over all label routes
  // and IGP tunnels.
  tunnels_->removeStaleTunnels(tunnels_->hasStaleTunnels() ? tunnelsInUse() : DedupTunnelTable::TunnelIds());
  if (tunnels_->hasStaleTunnels()) staleTunnelsTask_.start(kDelay);
}

DedupTunnelTable::TunnelIds TunnelTableSm::tunnelsInUse() const {
  DedupTunnelTable::TunnelIds inUse;
  const auto add = [&](TunnelId tunnelId) {
    // Vias also lead to other kinds of tunnel, so callers pass on every id and the choice is made
    // here.
    if (tunnelId.tunnelType() == TunnelType::tiLfaTunnel_) inUse.insert(tunnelId);
  };
  const auto addVia = [&](const auto& via) { add({Zonet::DynamicTunnelIntfId::tunnelId(via.intf)}); };
  Mpls::LfibStatus::mplsViaAttr::forEach(*in_.transitLfib, addVia);
  // An external FEC holds the tunnel's id itself; for the other vias it is derived from the
  // interface.
  Mpls::LfibStatus::extFecViaAttr::forEach(*in_.transitLfib, [&](const auto& via) { add({via.fecId.tunnelId()}); });
  const Tunnel::TunnelTable::TunnelTableMounter mounter(in_.memtab);
  for (const SrIgpMplsSource& igp : kSrIgps)
    for (const auto id : {igp.tunnelTableId, igp.flexAlgoTunnelTableId})
      if (const auto table = Lumo::cast<IgpTunnelTable>(mounter.find(id)))
        IgpTunnelTable::entryAttr::forEach(*table, [&](const auto& entry) {
          for (const auto& via : entry.via) addVia(via);
        });
  return inUse;
}

}  // namespace MplsAgent::TiLfa
