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

// 0: none.
struct VrfDecapVlanInfo {
  uint32_t vlanIdIpv4 = 0;
  uint32_t vlanIdIpv6 = 0;
  KIV_FIELDS(MplsAgent::VrfDecapVlanInfo, vlanIdIpv4, vlanIdIpv6)
};

// Tells a driver that needs it which VLAN each label stands for that ends here, and what becomes of the TTL.
//
// A label that ends in a VRF gets the VRF's VLANs, as soon as that has one; those of layer 2 bring their own. The
// driver has one mapping for a label. Where there are several, it gets the one that changed last, and when one goes,
// one of those that still stand. At the agent's end the driver keeps what it has.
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
  // The labels that end in a VRF, with the VLANs last found for each; and the same by VRF and by label.
  Kiv::Map<LabelVrfAf, VrfDecapVlanInfo> vlanInfo_;
  const Ptr<VrfDecapEntries> vrfDecapEntry_ = Lumo::make<VrfDecapEntries>("vrfDecapEntry");
  const Ptr<LabelEntries> labelEntry_ = Lumo::make<LabelEntries>("labelEntry");
  Zok::FanOut<L3::VrfName, VrfDecapEntryLabelAf> labelsOf_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
