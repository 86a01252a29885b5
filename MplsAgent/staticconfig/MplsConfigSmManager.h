#pragma once
#include "MplsAgent/staticconfig/MplsConfigSm.h"
#include "platform/kiv/Rerun.h"
#include "platform/resolver/FibMonitorHelperSm.h"

// What the operator or a controller configures, on its way to the hardware's tables.
//
//   static routes ─► RouteConfigMergerSm ─► MplsConfigSm ────────────────► the LFIB of static routes
//   multicast routes, decapsulation ──────► LfibMulticastStaticConfigSm ─► the LFIB of static multicast
//   tunnels ──────────────────────────────► StaticTunnelSm ──────────────► the table of static tunnels
//   settings ─────────────────────────────► MplsGlobalConfigSm ──────────► what holds for the box
//
// Routes name next hops by address. Either route machine asks a resolver of its own for them (NexthopRequests), and has
// a manager that runs it while that resolver serves the default VRF. An answer names an adjacency of the FIB; when
// either changes, a FibMonitorHelperSm puts the address into a backlog, and its routes are reviewed. The same goes for
// the groups, BGP peers and interfaces that entries depend on (Dependencies). Reviews run in slices of the event loop,
// and read everything as it stands then.
//
// An entry that could never work is traced at level 1 and left out; the others don't suffer from it.
namespace MplsAgent {

// Asks the resolver to serve the default VRF while MPLS routing is on and there is a static route, and runs an
// MplsConfigSm while the resolver does. At all other times the LFIB of static routes is emptied.
class MplsConfigSmManager final : public Kiv::StateMachine {
 public:
  MplsConfigSmManager(StaticRouteInputs inputs, Ptr<Routing::NexthopConfig> nexthopConfig,
                      Ptr<const Routing::NexthopStatus> nexthopStatus, const Ptr<Mpls::LfibStatus>& memtabLfib,
                      Ptr<Zok::TaskScheduler> scheduler);

 private:
  struct MplsConfigSmContainer {
    const Ptr<Routing::NexthopBacklog> nexthopBacklog = Lumo::make<Routing::NexthopBacklog>();
    Routing::FibMonitorHelperSm::Slot fibMonitorHelperSm;
    Kiv::Slot<MplsConfigSm, Kiv::Replace::dropFirst, StaticRouteInputs, Ptr<Routing::NexthopVrfConfig>,
              Ptr<Routing::NexthopBacklog>, Ptr<const Routing::NexthopVrfStatus>, Ptr<Mpls::LfibWriter>,
              Ptr<Zok::TaskScheduler>>
        mplsConfigSm;
  };

  void handleInitialized() override { handleInput(); }
  void handleInput();
  void enable(const Ptr<Routing::NexthopVrfConfig>& requests, const Ptr<const Routing::NexthopVrfStatus>& answers);
  void disable();

  const StaticRouteInputs in_;
  const Ptr<Routing::NexthopConfig> nexthopConfig_;
  const Ptr<const Routing::NexthopStatus> nexthopStatus_;
  const Ptr<Mpls::LfibWriter> lfibWriter_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  const L3::VrfName myVrf_{L3::DEFAULT_NS};
  MplsConfigSmContainer container_;
  Zok::WalkQueue flush_;
  Kiv::Rerun inputRun_;
};

}  // namespace MplsAgent
