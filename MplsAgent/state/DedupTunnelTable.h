#pragma once
#include <set>

#include "MplsAgent/state/LfibSplit.h"
#include "MplsAgent/state/RepairStatus.h"
#include "platform/mpls/types/Via.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "platform/zok/DedupPool.h"
#include "platform/zok/NumAllocator.h"

namespace MplsAgent::TiLfa {

using Tunnel::TunnelTable::TiLfaTunnelTableEntry;

// A tunnel of the TI-LFA tunnel table. It stands there, unchanged, for as long as somebody holds this.
class DedupTunnel final : public Zok::DedupHandle<DedupTunnel, TiLfaTunnelTableEntry> {
 public:
  DedupTunnel(TiLfaTunnelTableEntry entry, Tunnel::TunnelTable::TunnelId tunnelId)
      : DedupHandle(std::move(entry)), tunnelId_(tunnelId) {}

  Tunnel::TunnelTable::TunnelId tunnelId() const { return tunnelId_; }
  // Its vias.
  const TiLfaTunnelTableEntry& tunnelEntry() const { return content(); }

 private:
  const Tunnel::TunnelTable::TunnelId tunnelId_;
};

// The only writer of the TI-LFA tunnel table: all protected routes with the same two vias share a tunnel, whatever
// their IGP and kind.
//
// All packets of a protected route go through its tunnel, so that has to stand for as long as the route may be in the
// outputs. In a graceful restart these keep routes that are withdrawn until they are cleaned up. Until then, a tunnel
// that nobody holds any more becomes a stale one.
class DedupTunnelTable final : public Lumo::Object {
 public:
  // Without a cleanup, nothing has to wait for it.
  explicit DedupTunnelTable(Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tunnelTable,
                            Ptr<const LfibSplitCleanup> cleanup = nullptr);

  // The tunnel with the entry's vias; it is in the table when this returns.
  Ptr<const DedupTunnel> dedup(const TiLfaTunnelTableEntry& entry);
  // Something that an earlier run has published still leads into this tunnel, so no other may get its number. Tunnels
  // of other types don't count.
  void handleLeftover(Tunnel::TunnelTable::TunnelId tunnelId);
  // Removes the tunnels that were in the table at the start, and those that nobody has held since.
  void removeStaleTunnels();
  // From now on the table stays as it is, whoever lets go of a tunnel.
  void disownTunnels() { dedupTable_.disownAll(); }

 private:
  void handleInsert(TiLfaTunnelTableEntry entry, Tunnel::TunnelTable::TunnelId tunnelId);
  void handleRemove(const DedupTunnel& tunnel);
  void remove(Tunnel::TunnelTable::TunnelId tunnelId);

  const Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tunnelTable_;
  const Ptr<const LfibSplitCleanup> cleanup_;
  std::set<Tunnel::TunnelTable::TunnelId> staleTunnels_;
  Zok::NumAllocator idAllocator_{0xffffffff};
  Zok::DedupPool<DedupTunnel> dedupTable_;
};

// What protects a route with one via. False when nothing does.
struct Backup {
  Ptr<const DedupTunnel> tunnel;  // to be held for as long as the route has the bypass via
  Mpls::Via bypassVia;            // leads into the tunnel, and takes the place of the route's own via
  explicit operator bool() const { return bool(tunnel); }
};

// Protects a via by a repair path whose Q node expects `qNodeLabel`.
//
// Where that is the label of the via itself, the route swaps to it as ever and the tunnel adds only the repair stack:
// all such routes share the tunnel. Otherwise the route pops, and the tunnel puts on the right label for each way.
// There is no backup when that label does not fit beneath the repair stack.
Backup computeBackup(DedupTunnelTable& tunnels, const Mpls::Via& primary, const RepairVia& repairVia,
                     Zonet::MplsLabel qNodeLabel);

}  // namespace MplsAgent::TiLfa
