#include "MplsAgent/state/DedupTunnelTable.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaDedupTunnelTable");

namespace MplsAgent::TiLfa {

using Tunnel::TunnelTable::TunnelId;
using Tunnel::TunnelTable::TunnelType;
using Zonet::MplsLabel;
using Zonet::MplsLabelAction;

DedupTunnelTable::DedupTunnelTable(Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tunnelTable,
                                   Ptr<const LfibSplitCleanup> cleanup)
    : tunnelTable_(std::move(tunnelTable)),
      cleanup_(std::move(cleanup)),
      dedupTable_([this](const DedupTunnel& tunnel) { remove(tunnel.tunnelId()); }) {
  for (const auto& entry : tunnelTable_->entry()) staleTunnels_.insert(entry.tunnelId);
  skipNumbersOf(staleTunnels_);
}

void DedupTunnelTable::skipNumbersOf(const TunnelIds& inUse) {
  for (const TunnelId tunnelId : inUse) idAllocator_.skipPast(static_cast<uint32_t>(tunnelId.index()));
}

void DedupTunnelTable::removeStaleTunnels(const TunnelIds& inUse) {
  std::exchange(held_, {}).clear();
  TRACE_DECISION("Delete all tunnels from the TI-LFA tunnel table but {} in use", inUse.size());
  for (const TunnelId tunnelId : std::exchange(staleTunnels_, {}))
    inUse.contains(tunnelId) ? void(staleTunnels_.insert(tunnelId)) : remove(tunnelId);
}

Ptr<const DedupTunnel> DedupTunnelTable::dedup(const TiLfaTunnelTableEntry& entry) {
  const TiLfaTunnelTableEntry identity{
      .via = entry.via, .backupVia = entry.backupVia, .hasBackupVia = entry.hasBackupVia};
  const auto allocate = [&] {
    return Lumo::make<DedupTunnel>(identity,
                                   TunnelId::convertToTunnelValue(TunnelType::tiLfaTunnel_, idAllocator_.getNumber()));
  };
  return dedupTable_.findOrDedup(identity, allocate, [&](const DedupTunnel& tunnel) { handleInsert(entry, tunnel); });
}

void DedupTunnelTable::handleInsert(TiLfaTunnelTableEntry entry, const DedupTunnel& tunnel) {
  const TunnelId tunnelId = tunnel.tunnelId();
  if (cleanup_ && !cleanup_->cleanRoutes()) held_.push_back(Ptr<const DedupTunnel>(&tunnel));
  TRACE_DECISION("Adding tunnel {} into the TI-LFA tunnel table", tunnelId);
  staleTunnels_.erase(tunnelId);  // idAllocator_ may have gone round, and come to the number of a stale tunnel
  entry.tunnelId = tunnelId;
  tunnelTable_->entryIs(std::move(entry));
}

void DedupTunnelTable::remove(TunnelId tunnelId) {
  idAllocator_.releaseNumber(static_cast<uint32_t>(tunnelId.index()));
  TRACE_DECISION("Removing tunnel {} from the TI-LFA tunnel table", tunnelId);
  tunnelTable_->entryDel(tunnelId);
}

namespace {

constexpr MplsLabel kImplicitNull = MplsLabel::implicitNull;

// The labels that the tunnel's backup via puts on when the route has popped its own. Nothing when they are too many.
std::optional<Zonet::BoundedMplsLabelStack> getBypassLabelStack(const RepairVia& repairVia, MplsLabel qNodeLabel) {
  Zonet::BoundedMplsLabelStack stack = repairVia.labelStack;
  if (qNodeLabel != kImplicitNull && stack.size() == 1 && stack.top() == kImplicitNull)
    stack.topIs(qNodeLabel);
  else if (!stack.prepend(qNodeLabel))
    return std::nullopt;
  return stack;
}

TiLfaTunnelTableEntry buildTiLfaTunnelTableEntry(const Mpls::Via& primary, MplsLabel primaryLabel,
                                                 const RepairVia& repairVia,
                                                 const Zonet::DynamicMplsLabelStack& backupLabels) {
  return {.via = {.nextHop = primary.nextHop,
                  .fibViaFlag = primary.fibViaFlag,
                  .intf = primary.intf,
                  .labelOperation = {.action = MplsLabelAction::push, .labelStack = {primaryLabel}}},
          .backupVia = {.nextHop = repairVia.nexthopIp,
                        .intf = repairVia.nexthopIntf,
                        .labelOperation = {.action = MplsLabelAction::push, .labelStack = backupLabels}},
          .hasBackupVia = true,
          .seqNo = 1};
}

}  // namespace

Backup computeBackup(DedupTunnelTable& tunnels, const Mpls::Via& primary, const RepairVia& repairVia,
                     MplsLabel qNodeLabel) {
  const MplsLabel primaryHopLabel = primary.labelStack.top();
  TRACE_HANDLER("primaryHopLabel: {} qNodeLabel: {}", primaryHopLabel, qNodeLabel);
  Backup backup;
  if (qNodeLabel == primaryHopLabel) {
    backup = {tunnels.dedup(buildTiLfaTunnelTableEntry(primary, kImplicitNull, repairVia, repairVia.labelStack)),
              primary};
  } else if (const auto labels = getBypassLabelStack(repairVia, qNodeLabel)) {
    backup = {tunnels.dedup(buildTiLfaTunnelTableEntry(primary, primaryHopLabel, repairVia, *labels)),
              {.nextHop = primary.nextHop,
               .labelAction = MplsLabelAction::pop,
               .labelStack = {kImplicitNull},
               .payloadType = primary.payloadType,
               .code = primary.code}};
  } else {
    TRACE_DECISION("No room for label {} beneath {}", qNodeLabel, repairVia.labelStack);
    return {};
  }
  backup.bypassVia.intf = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(backup.tunnel->tunnelId().value);
  return backup;
}

}  // namespace MplsAgent::TiLfa
