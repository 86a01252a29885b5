/*
 * Keeps the driver's label and VLAN mappings in step with what the status inputs publish. Handlers
 * get only a key and read the input's present state for it, so the watches and the first walks can
 * share them. Labels that end in a VRF are recorded in vlanInfo_ and in two relations, and
 * updateVlanInfo() calls the driver only when the VLANs of such a label change. Removals of
 * layer-2 and VRF mappings meet in handleMappingDel(), which looks for another mapping of the
 * label first.
 */
#include "MplsAgent/decap/DecapDmaUpdateSm.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("DecapDmaUpdateSm");

using Mpls::LfibL2EvpnStatus;
using Mpls::PayloadType;
using Routing::Fwd0RoutingEthType;
using Routing::Hardware::RouteStatus;

// The order of the members counts: ioctlHelper_ is built from in_ and ioctlDrvInterface_, since
// the parameters have been moved from by then, and labelsOf_ needs vrfDecapEntry_ to exist.
DecapDmaUpdateSm::DecapDmaUpdateSm(Inputs inputs, Ptr<Zok::IoctlDrvInterface> ioctlDrvInterface,
                                   const AgentBase::Mounts& corestore, const Ptr<Zok::TaskScheduler>& scheduler)
    : in_(std::move(inputs)),
      ioctlDrvInterface_(std::move(ioctlDrvInterface)),
      ioctlHelper_(Kiv::machine<Mpls::LabelTagVlanMapIoctlHelper>("evpn", scheduler, corestore, ioctlDrvInterface_,
                                                                  "bgp", in_.sweepGate)),
      labelsOf_(this, scheduler, "DecapDmaUpdateSm", vrfDecapEntry_,
                [this](const L3::VrfName& vrfName, const VrfDecapEntryLabelAf& labelAf) {
                  updateVlanInfo({labelAf.label, vrfName, labelAf.payloadType});
                }),
      walks_(this, scheduler, "DecapDmaUpdateSm") {
  watch<Mpls::LfibIpLookupStatus::labelVrfAfAttr>(in_.lfibIpLookupStatus,
                                                  [this](const LabelVrfAf& key) { handleLfibIpLookupStatus(key); });
  watch<LfibL2EvpnStatus::labelInfoAttr>(in_.lfibL2EvpnStatus,
                                         [this](Zonet::MplsLabel label) { handleLfibL2EvpnStatusLabelInfo(label); });
  watch<LfibL2EvpnStatus::vlanAwareDecapKeyToVlanIdMapAttr>(
      in_.lfibL2EvpnStatus, [this](const Mpls::VlanAwareDecapKey& key) { handleVlanAwareDecapKeyToVlanIdMap(key); });
  watch<RouteStatus::vrfStatusAttr>(in_.routingHwRouteStatus,
                                    [this](const L3::VrfName& vrfName) { handleRoutingHwRouteStatus(vrfName); });
  watch<RouteStatus::vrfStatusAttr, Routing::Hardware::VrfStatus::vlanIdAttr>(
      in_.routingHwRouteStatus, [this](const L3::VrfName& vrfName, Fwd0RoutingEthType ethType) {
        TRACE_DECISION("vrf: {} ethType: {}", vrfName, ethType);
        // getVlanInfo() reads only the IPv4 and IPv6 VLANs, so other types need no work. The
        // comparison relies on ipv4 not coming after ipv6 in the enumeration.
        if (ethType <= Fwd0RoutingEthType::ipv6) handleRoutingHwRouteStatus(vrfName);
      });
  watch<Mpls::Config::labelTerminationModeAttr>(in_.mplsConfig, [this] { handleLabelTerminationMode(); });
}

// The VRF status needs no walk, because updateVlanInfo() reads it as each label is recorded. The
// sweep is scheduled at the end of the last walk: entries that have not been told again by then
// would count as stale.
void DecapDmaUpdateSm::handleInitialized() {
  TRACE_HANDLER();
  walks_.add(in_.lfibIpLookupStatus->labelVrfAf(), [this](const LabelVrfAf& key) { handleLfibIpLookupStatus(key); });
  walks_.add(in_.lfibL2EvpnStatus->labelInfo(),
             [this](const auto& entry) { handleLfibL2EvpnStatusLabelInfo(entry.k); });
  walks_.add(
      in_.lfibL2EvpnStatus->vlanAwareDecapKeyToVlanIdMap(),
      [this](const auto& entry) { handleVlanAwareDecapKeyToVlanIdMap(entry.k); },
      [this] {
        handleLabelTerminationMode();
        ioctlHelper_->sweepStaleEntriesSchedule();
      });
}

// Serves additions and removals alike, and a repeated call for the same state changes nothing.
// MPLS payloads are never recorded, which keeps them away from getVlanInfo(), where a type without
// an IP family is fatal.
void DecapDmaUpdateSm::handleLfibIpLookupStatus(const LabelVrfAf& labelVrfAf) {
  const auto& [label, vrfName, payloadType] = labelVrfAf;
  TRACE_HANDLER(label, vrfName, payloadType);
  if (payloadType == PayloadType::mpls) {
    TRACE_DECISION("skip dma update for {}", payloadType);
  } else if (in_.lfibIpLookupStatus->labelVrfAfHas(labelVrfAf)) {
    if (vlanInfo_.find(labelVrfAf)) {
      TRACE_DECISION("existing labelVrfAf: {}", label);
      return;
    }
    if (!vrfDecapEntry_->keyHas(vrfName)) TRACE_DECISION("add vrfDecapEntry vrfName: {}", vrfName);
    TRACE_DECISION("add labelVrfAf: {}", label);
    vlanInfo_.insert({labelVrfAf, {}});
    vrfDecapEntry_->linkIs(vrfName, {label, payloadType});
    labelEntry_->linkIs(label, labelVrfAf);
    // Works only after the insertion above, as it ignores labels that are not recorded. The stored
    // value is still empty, so a VRF without VLANs causes no call to the driver.
    updateVlanInfo(labelVrfAf);
  } else if (vlanInfo_.take(labelVrfAf)) {
    TRACE_DECISION("delete labelVrfAf: {}", label);
    vrfDecapEntry_->linkDel(vrfName, {label, payloadType});
    // Both links must go before the update below. handleMappingDel() dereferences the vlanInfo_
    // entry of every key that labelEntry_ still has for the label, so the two must hold the same
    // keys.
    labelEntry_->linkDel(label, labelVrfAf);
    updateL3VpnDecapDmaInfo(labelVrfAf, {});
    if (!vrfDecapEntry_->keyHas(vrfName)) TRACE_DECISION("delete vrfDecapEntry vrfName: {}", vrfName);
  } else if (vrfDecapEntry_->keyHas(vrfName)) {
    TRACE_DECISION("no entry to delete labelVrfAf: {}", label);
  } else {
    TRACE_DECISION("no vrf for entry to delete labelVrfAf: {}", label);
  }
}

// A VLAN of the VRF has changed, or its whole status has come or gone.
void DecapDmaUpdateSm::handleRoutingHwRouteStatus(const L3::VrfName& vrfName) {
  TRACE_HANDLER(vrfName);
  if (!vrfDecapEntry_->keyHas(vrfName)) TRACE_DECISION("no decap label for vrf: {}", vrfName);
  labelsOf_.add(vrfName);
}

void DecapDmaUpdateSm::updateVlanInfo(const LabelVrfAf& labelVrfAf) {
  auto* stored = vlanInfo_.find(labelVrfAf);
  if (!stored) return;
  const VrfDecapVlanInfo target = getVlanInfo(labelVrfAf.vrfName, labelVrfAf.payloadType);
  TRACE_DECISION("labelAf: {} {} old vlanInfo: {}/{} new vlanInfo: {}/{}", labelVrfAf.label, labelVrfAf.payloadType,
                 stored->value.vlanIdIpv4, stored->value.vlanIdIpv6, target.vlanIdIpv4, target.vlanIdIpv6);
  // The new value is stored before the driver is told. If the VLANs go from 100/0 to 0/0,
  // handleMappingDel() then finds this key empty and does not choose it again, though it is still
  // linked to the label.
  if (std::exchange(stored->value, target) != target) updateL3VpnDecapDmaInfo(labelVrfAf, target);
}

// With VLANs 100 for IPv4 and 200 for IPv6, automatic gives 100/200 and ipv6_ gives 0/200. A VRF
// without a status gives 0/0, which counts as no mapping.
VrfDecapVlanInfo DecapDmaUpdateSm::getVlanInfo(const L3::VrfName& vrfName, PayloadType payloadType) const {
  const bool ipv4 = payloadType == PayloadType::ipv4_ || payloadType == PayloadType::automatic;
  const bool ipv6 = payloadType == PayloadType::ipv6_ || payloadType == PayloadType::automatic;
  if (!ipv4 && !ipv6) Lumo::fatal("Unexpected payload type: " + stringValue(payloadType));
  const auto status = in_.routingHwRouteStatus->vrfStatus(vrfName);
  if (!status) return {};
  return {ipv4 ? status->vlanId(Fwd0RoutingEthType::ipv4) : 0u, ipv6 ? status->vlanId(Fwd0RoutingEthType::ipv6) : 0u};
}

void DecapDmaUpdateSm::updateL3VpnDecapDmaInfo(const LabelVrfAf& labelVrfAf, const VrfDecapVlanInfo& vlanInfo) {
  const bool add = static_cast<bool>(vlanInfo);
  TRACE_DECISION("vrfName: {} labelAf: {} {} add: {}", labelVrfAf.vrfName, labelVrfAf.label, labelVrfAf.payloadType,
                 add);
  // handleMappingDel() may call back here, but only with VLANs that are not empty, so this goes no
  // deeper than one round.
  if (!add) return handleMappingDel(labelVrfAf.label);
  ioctlHelper_->vpn_label_vlan_id_map(labelVrfAf.label.value(), vlanInfo.vlanIdIpv4, vlanInfo.vlanIdIpv6, /*cw=*/false,
                                      /*fl=*/false, /*dot1qXlate=*/false, /*l2Payload=*/false, /*strip=*/true);
}

void DecapDmaUpdateSm::handleLfibL2EvpnStatusLabelInfo(Zonet::MplsLabel label) {
  TRACE_HANDLER(label);
  if (const auto* info = in_.lfibL2EvpnStatus->labelInfoFind(label))
    updateL2VpnDecapDmaInfo(label, *info);
  else
    handleMappingDel(label);
}

void DecapDmaUpdateSm::updateL2VpnDecapDmaInfo(Zonet::MplsLabel label, const Mpls::LfibL2EvpnLabelInfo& info) {
  ioctlHelper_->vpn_label_vlan_id_map(label.value(), info.vlanId, info.vlanId, info.controlWord, /*fl=*/false,
                                      info.dot1qTranslation, /*l2Payload=*/true, /*strip=*/true);
}

void DecapDmaUpdateSm::handleVlanAwareDecapKeyToVlanIdMap(const Mpls::VlanAwareDecapKey& key) {
  TRACE_HANDLER(key.label, key.tag);
  const uint16_t* vlanId = in_.lfibL2EvpnStatus->vlanAwareDecapKeyToVlanIdMapFind(key);
  // The last argument tells a missing key from one that is mapped to VLAN 0.
  ioctlHelper_->labeltag_vlan_map(key.label, key.tag, vlanId ? *vlanId : 0, vlanId != nullptr);
}

// One of the label's mappings has gone. If another is left, the driver gets that one; else it is told to remove the
// label.
void DecapDmaUpdateSm::handleMappingDel(Zonet::MplsLabel label) {
  if (const auto* info = in_.lfibL2EvpnStatus->labelInfoFind(label)) return updateL2VpnDecapDmaInfo(label, *info);
  // A layer-2 mapping goes before those of VRFs. Among these, keys whose VRF has no VLAN yet are
  // passed over: with red at 0/0 and blue at 7/0, the driver gets blue's.
  for (const LabelVrfAf& other : labelEntry_->values(label))
    if (const VrfDecapVlanInfo vlanInfo = vlanInfo_.find(other)->value) return updateL3VpnDecapDmaInfo(other, vlanInfo);
  ioctlHelper_->vpn_label_vlan_id_map(label.value(), 0, 0, false, false, false, false, false);
}

void DecapDmaUpdateSm::handleLabelTerminationMode() {
  TRACE_HANDLER();
  const bool uniform = in_.mplsConfig->labelTerminationMode().ttlMode == Mpls::TtlMode::uniform;
  ioctlDrvInterface_->tell(uniform ? "mpls_decap_ttl_mode 1" : "mpls_decap_ttl_mode 0");
}

}  // namespace MplsAgent
