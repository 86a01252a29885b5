#pragma once
#include "MplsAgent/staticconfig/Dependencies.h"
#include "platform/protocols/IpStatus.h"
#include "platform/tunnel/StaticTunnelTable.h"

namespace MplsAgent {

// Publishes each configured tunnel while one of its vias is usable. All primary vias are published as soon as one of
// them is usable, the backup via only while it is usable itself.
//
// A configured tunnel keeps its id while the machine runs, even when no via is usable and the tunnel is not published.
// Ids count from 1 in each run, and none is given twice. The published tunnels outlive the machine.
class StaticTunnelSm final : public Kiv::StateMachine {
 public:
  StaticTunnelSm(Ptr<const Tunnel::Static::Config> staticTunnelConfig,
                 Ptr<Tunnel::TunnelTable::StaticTunnelTable> staticTunnelTable, Ptr<const Ip::Status> ipStatus,
                 Ptr<const Ip6::Status> ip6Status, Ptr<Zok::TaskScheduler> scheduler);

 private:
  using ConfigEntry = Tunnel::Static::StaticTunnelConfigEntry;
  using TunnelId = Tunnel::TunnelTable::TunnelId;

  void handleInitialized() override;
  void handleStaticTunnelConfig(const std::string& name);
  void handleIpIntfStatus(Zonet::IntfId intf);
  void maybeCreateOrUpdateTunnelTableEntry(const ConfigEntry& config);
  void removeTunnelFromTunnelTable(const std::string& name, bool configExists);
  bool shouldAddViaForTunnel(const ConfigEntry& config, const Tunnel::TunnelTable::MplsVia& via) const;
  TunnelId getTunnelIdForTunnelName(const ConfigEntry& config);

  const Ptr<const Tunnel::Static::Config> staticTunnelConfig_;
  const Ptr<Tunnel::TunnelTable::StaticTunnelTable> staticTunnelTable_;
  const Ptr<const Ip::Status> ipStatus_;
  const Ptr<const Ip6::Status> ip6Status_;
  uint64_t nextStaticTunnelIndex_ = 1;
  Kiv::Map<std::string, TunnelId> tunnelNameToTunnelId_;
  Dependencies<std::string, Zonet::IntfId> tunnelNameToIntfId_;
};

}  // namespace MplsAgent
