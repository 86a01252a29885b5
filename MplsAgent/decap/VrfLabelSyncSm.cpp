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
  std::optional<Mpls::LfibIpLookupVia> via;
  if (const auto entry = mergedConfig_->vrfLabelFind(label))
    via = {.vrfName = entry->vrfName, .payloadType = Mpls::PayloadType::automatic};
  labelRouteIs<Mpls::LfibStatus::ipLookupViaAttr>(*lfib_, Mpls::LFib::Source::vrfLabel, Mpls::LfibViaType::ipLookup,
                                                  label, std::move(via));
}

}  // namespace MplsAgent
