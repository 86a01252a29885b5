#pragma once
#include "MplsAgent/state/SrContext.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent::TiLfa {

// Takes over the table of backup tunnels from an earlier run, and puts its writer, the DedupTunnelTable, into the
// SrContext.
//
// All packets of a protected route go through its tunnel, and the hardware forwards by the routes of the earlier run
// until they are written again. So the tunnels stay when the agent ends. The next run gives none of their numbers to a
// new tunnel. At its start it removes the old tunnels into which no label route and no tunnel of an IGP leads, and
// looks again every minute or so until all old tunnels are gone. When MPLS goes off, they are removed at once.
class TunnelTableSm final : public Kiv::StateMachine {
 public:
  struct Inputs {
    Ptr<Kiv::EntityManager> memtab;  // with the tunnel tables of the IGPs
    Ptr<const Mpls::LfibStatus> transitLfib;
    Ptr<const Mpls::Config> mplsConfig;
    Ptr<const LfibSplitCleanup> cleanup;  // null unless a graceful restart holds back the withdrawals of routes
  };
  TunnelTableSm(Inputs inputs, Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnelTable, Ptr<SrContext> srContext,
                Ptr<Zok::TaskScheduler> scheduler, Ptr<Zok::SweepGate> sweepGate);

 private:
  void handleInitialized() override;
  void handleDelete() override { tunnels_->disownTunnels(); }
  void handleMplsRouting();
  void sweep();
  // The backup tunnels into which a label route in the hardware or a tunnel of an IGP leads.
  DedupTunnelTable::TunnelIds tunnelsInUse() const;

  const Inputs in_;
  const Ptr<DedupTunnelTable> tunnels_;
  const Ptr<SrContext> srContext_;
  Zok::SweepTimer staleTunnelsTask_;
};

}  // namespace MplsAgent::TiLfa
