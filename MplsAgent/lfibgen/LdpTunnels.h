#pragma once
#include "MplsAgent/lfibgen/FecTunnels.h"
#include "platform/tunnel/LdpTunnelTable.h"

namespace MplsAgent {

// The tunnels of the label source LDP.
//
// A FEC keeps the id of its tunnel, also while it has none. The table outlives the agent, so ids last over a restart:
// what stands in the table at the start belongs to the FECs that it names, and what none of them has claimed a minute
// later is removed.
class LdpTunnels final : public FecTunnels {
 public:
  LdpTunnels(Kiv::Ptr<Tunnel::TunnelTable::LdpTunnelTable> table, const Kiv::Ptr<Zok::TaskScheduler>& scheduler);

  void adopt(Zok::WalkQueue& walks, std::function<void()> done) override;
  void publish(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool ucmp, bool entropyLabel) override;
  void withdraw(const Fec& fec) override;

 private:
  using TunnelId = Tunnel::TunnelTable::TunnelId;

  void handleInitialized() override {}
  void handleDelete() override;
  void handleCleanupTimer();
  TunnelId tunnelIdFor(const Fec& fec);

  const Kiv::Ptr<Tunnel::TunnelTable::LdpTunnelTable> table_;
  Kiv::Collection<Kiv::MapMember<Fec, TunnelId>> mplsFecToTunnelId_;
  uint64_t tunnelIdCounter_ = 0;
  Kiv::Collection<Kiv::SetMember<TunnelId>> orphanTunnel_;  // found at the start and not yet claimed
  Zok::TimerTask cleanupTimer_;
  Zok::WalkQueue cleanup_;
};

}  // namespace MplsAgent
