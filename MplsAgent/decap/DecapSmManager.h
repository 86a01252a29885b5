#pragma once
#include "MplsAgent/decap/DecapDmaUpdateSm.h"
#include "platform/kiv/Dir.h"
#include "platform/kiv/Machines.h"
#include "platform/mpls/config/VrfLabelConfig.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "platform/routing/MvpnIntfStatus.h"
#include "platform/routing/VrfIdMap.h"

// Labels that end here: the packet below is looked up in a VRF, or bridged in a VLAN.
//
// On the way in, configured labels become routes:
//
//   VRF labels of all producers ─► merged configuration ─► the LFIB of the source `vrfLabel` ─► merge/
//   multicast VRF labels ─► those whose VRF takes multicast ─► the static multicast routes
//
// On the way out, what the split has put into the decapsulation LFIB, from whichever source, goes to the driver:
//
//   decapsulation LFIB ─► the VRF or VLAN of each label (platform/mpls/machines/) ─► DecapDmaUpdateSm ─► driver
namespace MplsAgent {

class DecapSmManager final : public Kiv::StateMachine {
 public:
  struct Context {
    Ptr<const Mpls::Config> mplsConfig;
    Ptr<const Mpls::Hardware::Capability> hwCapability;
    Ptr<const Kiv::Dir> vrfLabelConfigDir;
    Ptr<const Mpls::VrfLabelConfigInput> cliVrfLabelConfig, cliMcastVrfLabelConfig;
    Ptr<const Vrf::VrfIdMap::Status> vrfIdMapStatus;
    Ptr<const Routing::Multicast::MvpnIntfStatus> mvpnIntfStatus;
    Ptr<const Routing::Hardware::RouteStatus> routingHwRouteStatus;
    Ptr<const Mpls::LfibStatus> decapLfib;

    Ptr<Mpls::LfibStatus> vrfLabelLfib;
    Ptr<Mpls::LfibCorestoreStatus> staticMvpnDecapLfib;
    Ptr<Mpls::LfibIpLookupStatus> lfibIpLookupStatus;  // RoutingConfigReactor adds the explicit-null labels
    Ptr<Zok::IoctlDrvInterface> ioctlDrvInterface;
    AgentBase::Mounts corestore;
    Ptr<Zok::TaskScheduler> scheduler;
    Ptr<Zok::SweepGate> sweepGate;
  };
  explicit DecapSmManager(Context context);

 private:
  void handleInitialized() override;
  void handleDmaLabelToVlanMappingRequired();

  const Context ctx_;
  const Ptr<Mpls::LfibL2EvpnStatus> lfibL2EvpnStatus_ = Lumo::make<Mpls::LfibL2EvpnStatus>();
  Kiv::Machines machines_;
  Ptr<DecapDmaUpdateSm> decapDmaUpdateSm_;
};

}  // namespace MplsAgent
