#pragma once
#include "MplsAgent/state/SrContext.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent::TiLfa {

// Takes over the table of backup tunnels from an earlier run, and gives its writer to the SrContext.
//
// That run's routes and tunnels still lead into its backup tunnels until they are written again, so no new tunnel gets
// one of their numbers. The tunnels themselves go at once, but for a graceful restart: there the hardware forwards by
// those routes until the IGP is back, and all packets of a protected route go through its tunnel. They then go with the
// other leftovers.
class TunnelTableSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kiv::EntityManager> memtab;  // with the tunnel tables of the IGPs
    Ptr<const Mpls::LfibStatus> transitLfib;
    bool ssoGracefulRestart = false;
  };
  TunnelTableSm(Inputs inputs, Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnelTable, Ptr<SrContext> srContext,
                Ptr<Zok::TaskScheduler> scheduler, Ptr<Zok::SweepGate> sweepGate);

 private:
  void handleInitialized() override;
  void skipNumbersInUse();

  const Inputs in_;
  const Ptr<DedupTunnelTable> tunnels_;
  const Ptr<SrContext> srContext_;
  Zok::SweepTimer staleTunnelsTask_;
};

}  // namespace MplsAgent::TiLfa
