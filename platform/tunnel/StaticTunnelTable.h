#pragma once
#include <string>

#include "platform/kiv/value/SmallSet.h"
#include "platform/tunnel/IgpTunnelTable.h"

// Tunnels whose vias and labels the operator gives: what is configured, and what is published of it.
namespace Tunnel::Static {

struct StaticTunnelConfigEntry {
  std::string name;
  Zonet::IpGenPrefix endPoint;
  Kiv::SmallSet<TunnelTable::MplsVia, 1> via;
  TunnelTable::MplsVia backupVia;  // the default when there is no backup

  bool operator==(const StaticTunnelConfigEntry&) const = default;
  const std::string& key() const { return name; }
};

// "tunnel/static/config"
class Config final : public Kiv::Entity {
  KIV_TABLE(StaticTunnelConfigEntry, entry)
};

}  // namespace Tunnel::Static

namespace Tunnel::TunnelTable {

struct StaticTunnelTableEntry {
  static constexpr size_t kMaxName = 128;  // bytes

  TunnelId tunnelId;
  Zonet::IpGenPrefix tep;  // the end point
  std::string name;
  Kiv::SmallArray<MplsVia, 1> via;
  Kiv::SmallArray<MplsVia, 1> backupVia;
  KIV_FIELDS(Tunnel::TunnelTable::StaticTunnelTableEntry, tunnelId, tep, name, via, backupVia)

  const TunnelId& key() const { return tunnelId; }
};

class StaticTunnelTable final : public Kiv::Entity {
  KIV_TABLE(StaticTunnelTableEntry, entry)
};

}  // namespace Tunnel::TunnelTable
