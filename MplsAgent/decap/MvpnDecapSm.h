#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/TwoWayRelation.h"
#include "platform/mpls/config/VrfLabelConfig.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/routing/MvpnIntfStatus.h"
#include "platform/routing/VrfIdMap.h"

namespace MplsAgent {

// Finds the multicast labels for which this router is a bud node: it hands their packets to a VRF, beside passing them
// on. For a configured label it does so while the label's VRF has a number and a provider multicast service interface
// (PMSI). The label then has a via set in `staticMvpnDecapLfib`, with one via into that interface. That LFIB must be
// empty when this machine starts.
class MvpnDecapSm final : public Kiv::StateMachine {
 public:
  MvpnDecapSm(Ptr<const Mpls::VrfLabelConfigInput> cliMcastVrfLabelConfig,
              Ptr<Mpls::LfibCorestoreStatus> staticMvpnDecapLfib,
              Ptr<const Routing::Multicast::MvpnIntfStatus> mvpnIntfStatus,
              Ptr<const Vrf::VrfIdMap::Status> vrfIdMapStatus);

 private:
  void handleInitialized() override;
  void handleVrfId(Vrf::VrfIdMap::VrfId vrfId);
  void handleVrfName(const L3::VrfName& vrfName);
  void handlePotentialBud(Zonet::MplsLabel label);
  Zonet::IntfId pmsiOf(const L3::VrfName& vrfName) const;

  const Ptr<const Mpls::VrfLabelConfigInput> cliMcastVrfLabelConfig_;
  const Ptr<Mpls::LfibCorestoreStatus> staticMvpnDecapLfib_;
  const Ptr<const Routing::Multicast::MvpnIntfStatus> mvpnIntfStatus_;
  const Ptr<const Vrf::VrfIdMap::Status> vrfIdMapStatus_;
  const Ptr<Vrf::VrfIdMap::NameToIdMap> nameToIdMap_ = Lumo::make<Vrf::VrfIdMap::NameToIdMap>();
  const Ptr<Vrf::VrfIdMap::ReverseMapper> reverseMapper_;
  Kiv::TwoWayRelation<Zonet::MplsLabel, L3::VrfName> vrfs_{"vrfs"};
};

}  // namespace MplsAgent
