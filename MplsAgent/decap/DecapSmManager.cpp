#include "MplsAgent/decap/DecapSmManager.h"

#include "MplsAgent/decap/MvpnDecapSm.h"
#include "MplsAgent/decap/VrfLabelConfigMergeSm.h"
#include "MplsAgent/decap/VrfLabelSyncSm.h"
#include "platform/mpls/machines/LfibIpLookupSm.h"
#include "platform/mpls/machines/LfibL2EvpnSm.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("DecapSmManager");

DecapSmManager::DecapSmManager(Context context) : ctx_(std::move(context)) {
  watch<Mpls::Hardware::Capability::mplsDmaLabelToVlanMappingRequiredAttr>(
      ctx_.hwCapability, [this] { handleDmaLabelToVlanMappingRequired(); });
}

void DecapSmManager::handleInitialized() {
  TRACE_HANDLER();
  const auto vrfLabelConfig = Lumo::make<Mpls::VrfLabelConfig>("vrfLabelConfig");
  const auto tracking = Lumo::make<Mpls::LfibTrackingStatus>("decapLfibTrackingStatus");

  machines_.run<MvpnDecapSm>(ctx_.cliMcastVrfLabelConfig, ctx_.staticMvpnDecapLfib, ctx_.mvpnIntfStatus,
                             ctx_.vrfIdMapStatus);
  machines_.run<VrfLabelConfigMergeSm>(vrfLabelConfig, ctx_.vrfLabelConfigDir, ctx_.cliVrfLabelConfig, ctx_.scheduler);
  machines_.run<VrfLabelSyncSm>(vrfLabelConfig, ctx_.vrfLabelLfib);

  machines_.run<Mpls::LfibTrackingSm>(ctx_.decapLfib, tracking, ctx_.scheduler, "decapLfibTracking");
  machines_.run<Mpls::LfibIpLookupSm>(ctx_.decapLfib, tracking, ctx_.lfibIpLookupStatus, ctx_.scheduler);
  machines_.run<Mpls::LfibL2EvpnSm>(ctx_.decapLfib, tracking, lfibL2EvpnStatus_, ctx_.scheduler);
  handleDmaLabelToVlanMappingRequired();
}

// Once started, DecapDmaUpdateSm runs until the agent ends, even if the hardware no longer asks for the mapping.
void DecapSmManager::handleDmaLabelToVlanMappingRequired() {
  TRACE_HANDLER();
  if (decapDmaUpdateSm_ || !ctx_.hwCapability->mplsDmaLabelToVlanMappingRequired()) return;
  decapDmaUpdateSm_ = Kiv::machine<DecapDmaUpdateSm>(
      DecapDmaUpdateSm::Inputs{ctx_.lfibIpLookupStatus, lfibL2EvpnStatus_, ctx_.routingHwRouteStatus, ctx_.mplsConfig,
                               ctx_.sweepGate},
      ctx_.ioctlDrvInterface, ctx_.corestore, ctx_.scheduler);
}

}  // namespace MplsAgent
