#pragma once
#include "platform/memtab/Table.h"
#include "platform/routing/MetricPref.h"
#include "platform/tunnel/TunnelId.h"
#include "platform/zonet/IntfId.h"
#include "platform/zonet/IpGenPrefix.h"
#include "platform/zonet/MplsLabelStack.h"

// Tunnel tables tell other agents which label-switched paths they can route over. Each table has one writer and lives
// in shared memory, so its tunnels survive the writer's restart: it finds them there, goes on with the same ids, and
// removes later what it has not published again.

namespace Tunnel::TunnelTable {

// How much a tunnel is preferred to those of other tables that lead to the same place. Lower is better.
using TunnelEntryPref = uint32_t;

// A way into a tunnel.
struct MplsVia {
  Zonet::IpGenAddr nextHop;  // empty when `intf` is a tunnel itself
  uint8_t fibViaFlag = 0;
  Zonet::IntfId intf;
  Zonet::MplsLabelOperation labelOperation;
  KIV_FIELDS(Tunnel::TunnelTable::MplsVia, nextHop, fibViaFlag, intf, labelOperation)
};

// Readers of an entry take no more vias than this.
inline constexpr uint32_t kMaxVias = 600;

// A tunnel along a label-switched path to `tep`, for what lies behind that end point.
struct IgpTunnelTableEntryBase {
  TunnelId tunnelId;
  Kiv::SmallArray<MplsVia, 1> via;
  Routing::MetricPref metricPref;  // of the route to the end point
  TunnelEntryPref tunnelPref = 55;
  Zonet::IpGenPrefix tep;  // the end point
  bool ucmp = false;       // the vias may get unequal shares of the traffic; this table has no weights for them
  bool colorDefined = false;
  uint32_t color = 0;  // of a flexible algorithm: routes of this colour are steered into the tunnel
  KIV_FIELDS(Tunnel::TunnelTable::IgpTunnelTableEntryBase, tunnelId, via, metricPref, tunnelPref, tep, ucmp,
             colorDefined, color)

  const TunnelId& key() const { return tunnelId; }
};
using LdpTunnelTableEntry = IgpTunnelTableEntryBase;
using SrTunnelTableEntry = IgpTunnelTableEntryBase;
using FlexAlgoTunnelTableEntry = IgpTunnelTableEntryBase;

class IgpTunnelTable : public Kiv::Entity {
  // The tunnel type that the ids of all its tunnels contain.
  KIV_VALUE(TunnelType, tableType)
  KIV_TABLE(IgpTunnelTableEntryBase, entry)
};

class LdpTunnelTable final : public IgpTunnelTable {
 public:
  LdpTunnelTable() { tableTypeIs(TunnelType::ldpTunnel_); }
};
// The tunnels of an IGP's segment routing. TunnelTableMounter sets the table type, which tells IS-IS from OSPF.
class SrTunnelTableBase final : public IgpTunnelTable {};
// The segment-routing tunnels along the paths of flexible algorithms.
class FlexAlgoTunnelTable final : public IgpTunnelTable {
 public:
  FlexAlgoTunnelTable() { tableTypeIs(TunnelType::flexAlgoTunnel_); }
};

}  // namespace Tunnel::TunnelTable
