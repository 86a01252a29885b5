#include "MplsAgent/decap/MvpnDecapSm.h"

#include "MplsAgent/state/LabelRoute.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MvpnDecapSm");

using Labels = Mpls::VrfLabelConfigInput::vrfLabelAttr;
using Routing::Multicast::MvpnIntfStatus;
using Vrf::VrfIdMap::NameToIdMap;
using Vrf::VrfIdMap::VrfId;

// nameToIdMap_ changes whenever a VRF comes, goes, or changes its name or its number, so vrfIdMapStatus_ itself is not
// watched here.
MvpnDecapSm::MvpnDecapSm(Ptr<const Mpls::VrfLabelConfigInput> cliMcastVrfLabelConfig,
                         Ptr<Mpls::LfibCorestoreStatus> staticMvpnDecapLfib, Ptr<const MvpnIntfStatus> mvpnIntfStatus,
                         Ptr<const Vrf::VrfIdMap::Status> vrfIdMapStatus)
    : cliMcastVrfLabelConfig_(std::move(cliMcastVrfLabelConfig)),
      staticMvpnDecapLfib_(std::move(staticMvpnDecapLfib)),
      mvpnIntfStatus_(std::move(mvpnIntfStatus)),
      vrfIdMapStatus_(std::move(vrfIdMapStatus)),
      reverseMapper_(Kiv::machine<Vrf::VrfIdMap::ReverseMapper>(vrfIdMapStatus_, nameToIdMap_)) {
  watch<Labels>(cliMcastVrfLabelConfig_, [this](Zonet::MplsLabel label) { handlePotentialBud(label); });
  watch<MvpnIntfStatus::vrfIntfIdAttr>(mvpnIntfStatus_, [this](VrfId vrfId) { handleVrfId(vrfId); });
  watch<NameToIdMap::nameToIdAttr>(nameToIdMap_, [this](const L3::VrfName& name) { handleVrfName(name); });
}

void MvpnDecapSm::handleInitialized() {
  TRACE_HANDLER();
  for (const Zonet::MplsLabel label : ascendingLabels<Labels>(*cliMcastVrfLabelConfig_)) handlePotentialBud(label);
}

void MvpnDecapSm::handleVrfId(VrfId vrfId) {
  TRACE_HANDLER(vrfId.value);
  if (const auto vrf = vrfIdMapStatus_->vrfIdToNameFind(vrfId)) handleVrfName(vrf->vrfName);
}

void MvpnDecapSm::handleVrfName(const L3::VrfName& vrfName) {
  TRACE_HANDLER(vrfName);
  std::vector<Zonet::MplsLabel> labels;
  for (const Zonet::MplsLabel label : vrfs_.keys(vrfName)) labels.push_back(label);
  std::ranges::sort(labels);
  for (const Zonet::MplsLabel label : labels) {
    TRACE_DECISION("Reevaluate mpls multicast via set for label: {}, vrfName: {}", label, vrfName);
    handlePotentialBud(label);
  }
}

void MvpnDecapSm::handlePotentialBud(Zonet::MplsLabel label) {
  TRACE_HANDLER(label);
  const L3::VrfName vrfName = cliMcastVrfLabelConfig_->vrfLabel(label).vrfName;
  const bool configured = label.isOnWire() && cliMcastVrfLabelConfig_->vrfLabelHas(label);
  vrfs_.valuesAre(label, std::span(&vrfName, configured ? 1 : 0));
  if (const Zonet::IntfId pmsi = pmsiOf(vrfName); configured && pmsi) {
    TRACE_DECISION("Decap via for vrf: {}, pmsi: {}", vrfName, pmsi);
    Mpls::LfibCorestoreMulticastIpLookupViaSet viaSet{label};
    viaSet.multicastIpLookupViaIs({label.value(), pmsi, Mpls::PayloadType::ipv4_});
    staticMvpnDecapLfib_->multicastIpLookupViaSetIs(std::move(viaSet));
  } else {
    TRACE_DECISION("No decap via");
    staticMvpnDecapLfib_->multicastIpLookupViaSetDel(label);
  }
}

Zonet::IntfId MvpnDecapSm::pmsiOf(const L3::VrfName& vrfName) const {
  const VrfId* vrfId = nameToIdMap_->nameToIdFind(vrfName);
  if (!vrfId) {
    TRACE_DECISION("VrfId not found for vrfName: {}", vrfName);
    return {};
  }
  if (!vrfIdMapStatus_->vrfIdToNameHas(*vrfId)) {
    TRACE_DECISION("VrfName not found for vrfId: {}", vrfId->value);
    return {};
  }
  const Zonet::IntfId pmsi = mvpnIntfStatus_->vrfIntfId(*vrfId).intfId;
  TRACE_DECISION("VrfName:, {}, vrfId: {}, pmsi: {}", vrfName, vrfId->value, pmsi);
  return pmsi;
}

}  // namespace MplsAgent
