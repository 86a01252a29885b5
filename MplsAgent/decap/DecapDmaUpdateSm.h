#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/machines/LabelTagVlanMapIoctlHelper.h"
#include "platform/mpls/status/LfibIpLookupStatus.h"
#include "platform/routing/HardwareRouteStatus.h"
#include "platform/zok/FanOut.h"

namespace MplsAgent {

struct VrfDecapEntryLabelAf {
  Zonet::MplsLabel label;
  Mpls::PayloadType payloadType = Mpls::PayloadType::none;
  KIV_FIELDS(MplsAgent::VrfDecapEntryLabelAf, label, payloadType)
};

// The VLAN of a VRF for each address family; 0: none.
struct VrfDecapVlanInfo {
  uint32_t vlanIdIpv4 = 0;
  uint32_t vlanIdIpv6 = 0;
  KIV_FIELDS(MplsAgent::VrfDecapVlanInfo, vlanIdIpv4, vlanIdIpv6)
};

// Tells the driver, for each label that ends here, which VLAN the packets below it belong to, and for all labels what
// becomes of the TTL. It runs where the hardware asks for this (mplsDmaLabelToVlanMappingRequired).
//
// A label that ends in a VRF gets the VRF's VLANs, as soon as the VRF has one; a layer-2 label has a VLAN of its own in
// LfibL2EvpnStatus. The driver holds one mapping for a label. If the label has several, the driver gets the one that
// changed last, and when that goes, one of those that are left. At the agent's end the driver keeps what it has.
class DecapDmaUpdateSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<const Mpls::LfibIpLookupStatus> lfibIpLookupStatus;
    Ptr<const Mpls::LfibL2EvpnStatus> lfibL2EvpnStatus;
    Ptr<const Routing::Hardware::RouteStatus> routingHwRouteStatus;
    Ptr<const Mpls::Config> mplsConfig;
    Ptr<Zok::SweepGate> sweepGate;
  };
  DecapDmaUpdateSm(Inputs inputs, Ptr<Zok::IoctlDrvInterface> ioctlDrvInterface, const AgentBase::Mounts& corestore,
                   const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using LabelVrfAf = Mpls::LfibIpLookupStatusLabelVrfAf;
  using VrfDecapEntries = Kiv::Relation<L3::VrfName, VrfDecapEntryLabelAf>;
  using LabelEntries = Kiv::Relation<Zonet::MplsLabel, LabelVrfAf>;

  void handleInitialized() override;

  void handleLfibIpLookupStatus(const LabelVrfAf& labelVrfAf);
  void handleRoutingHwRouteStatus(const L3::VrfName& vrfName);
  void updateVlanInfo(const LabelVrfAf& labelVrfAf);
  VrfDecapVlanInfo getVlanInfo(const L3::VrfName& vrfName, Mpls::PayloadType payloadType) const;
  void updateL3VpnDecapDmaInfo(const LabelVrfAf& labelVrfAf, const VrfDecapVlanInfo& vlanInfo);

  void handleLfibL2EvpnStatusLabelInfo(Zonet::MplsLabel label);
  void updateL2VpnDecapDmaInfo(Zonet::MplsLabel label, const Mpls::LfibL2EvpnLabelInfo& info);
  void handleVlanAwareDecapKeyToVlanIdMap(const Mpls::VlanAwareDecapKey& key);

  void handleMappingDel(Zonet::MplsLabel label);
  void handleLabelTerminationMode();

  const Inputs in_;
  const Ptr<Zok::IoctlDrvInterface> ioctlDrvInterface_;
  const Ptr<Mpls::LabelTagVlanMapIoctlHelper> ioctlHelper_;
  // The labels that end in a VRF, with the VLANs last found for each. vrfDecapEntry_ lists the same labels by VRF, and
  // labelEntry_ has the VRFs of each label.
  Kiv::Map<LabelVrfAf, VrfDecapVlanInfo> vlanInfo_;
  const Ptr<VrfDecapEntries> vrfDecapEntry_ = Lumo::make<VrfDecapEntries>("vrfDecapEntry");
  const Ptr<LabelEntries> labelEntry_ = Lumo::make<LabelEntries>("labelEntry");
  Zok::FanOut<L3::VrfName, VrfDecapEntryLabelAf> labelsOf_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
