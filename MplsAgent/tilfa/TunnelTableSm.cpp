#include "MplsAgent/tilfa/TunnelTableSm.h"

namespace MplsAgent::TiLfa {

using Tunnel::TunnelTable::IgpTunnelTable;

TunnelTableSm::TunnelTableSm(Inputs inputs, Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnelTable,
                             Ptr<SrContext> srContext, Ptr<Zok::TaskScheduler> scheduler, Ptr<Zok::SweepGate> sweepGate)
    : in_(std::move(inputs)),
      tunnels_(Lumo::make<DedupTunnelTable>(std::move(tiLfaTunnelTable), in_.cleanup)),
      srContext_(std::move(srContext)),
      staleTunnelsTask_(this, std::move(scheduler), std::move(sweepGate), "TiLfaStaleTunnelsTask",
                        [this] { tunnels_->removeStaleTunnels(); }) {
  watch<Mpls::Config::mplsRoutingAttr>(in_.mplsConfig, [this] { handleMplsRouting(); });
}

void TunnelTableSm::handleInitialized() {
  skipNumbersInUse();
  srContext_->dedupTiLfaTunnelTableIs(tunnels_);
  staleTunnelsTask_.start(Zok::kSweepDelay);
  handleMplsRouting();
}

void TunnelTableSm::handleMplsRouting() {
  if (in_.mplsConfig->mplsRouting() || !staleTunnelsTask_.pending()) return;
  staleTunnelsTask_.stop();
  tunnels_->removeStaleTunnels();
}

void TunnelTableSm::skipNumbersInUse() {
  const auto handleVia = [this](const auto& via) {
    tunnels_->handleLeftover({Zonet::DynamicTunnelIntfId::tunnelId(via.intf)});
  };
  Mpls::LfibStatus::mplsViaAttr::forEach(*in_.transitLfib, handleVia);
  Mpls::LfibStatus::extFecViaAttr::forEach(
      *in_.transitLfib, [this](const auto& via) { tunnels_->handleLeftover({via.fecId.tunnelId()}); });
  const Tunnel::TunnelTable::TunnelTableMounter mounter(in_.memtab);
  for (const SrIgpMplsSource& igp : kSrIgps)
    for (const auto id : {igp.tunnelTableId, igp.flexAlgoTunnelTableId})
      if (const auto table = Lumo::cast<IgpTunnelTable>(mounter.find(id)))
        IgpTunnelTable::entryAttr::forEach(*table, [&](const auto& entry) {
          for (const auto& via : entry.via) handleVia(via);
        });
}

}  // namespace MplsAgent::TiLfa
