#include "MplsAgent/decap/VrfLabelSyncSm.h"

#include "MplsAgent/state/LabelRoute.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("VrfLabelSyncSm");

VrfLabelSyncSm::VrfLabelSyncSm(Ptr<const Mpls::VrfLabelConfig> mergedConfig, Ptr<Mpls::LfibStatus> lfib)
    : mergedConfig_(std::move(mergedConfig)), lfib_(std::move(lfib)) {
  watch<Mpls::VrfLabelConfig::vrfLabelAttr>(mergedConfig_, [this](Zonet::MplsLabel label) { handleVrfLabel(label); });
}

void VrfLabelSyncSm::handleInitialized() {
  TRACE_HANDLER();
  for (const Mpls::VrfLabel& entry : mergedConfig_->vrfLabel()) handleVrfLabel(entry.label);
}

void VrfLabelSyncSm::handleVrfLabel(Zonet::MplsLabel label) {
  TRACE_HANDLER(label);
  const auto configured = [&]() -> std::optional<Mpls::LfibIpLookupVia> {
    const auto entry = mergedConfig_->vrfLabelFind(label);
    if (!entry) return {};
    return Mpls::LfibIpLookupVia{.vrfName = entry->vrfName, .payloadType = Mpls::PayloadType::automatic};
  };
  syncLabelRoute<Mpls::LfibStatus::ipLookupViaAttr>(*lfib_, Mpls::LFib::Source::vrfLabel, Mpls::LfibViaType::ipLookup,
                                                    label, configured);
}

}  // namespace MplsAgent
