#pragma once
#include <set>
#include <vector>

#include "MplsAgent/state/LfibSplit.h"
#include "MplsAgent/state/RepairStatus.h"
#include "platform/mpls/types/Via.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "platform/zok/DedupPool.h"
#include "platform/zok/NumAllocator.h"

namespace MplsAgent::TiLfa {

using Tunnel::TunnelTable::TiLfaTunnelTableEntry;

// A tunnel of the TI-LFA tunnel table. It stands there, unchanged, until the last reference to this object goes.
class DedupTunnel final : public Zok::DedupHandle<DedupTunnel, TiLfaTunnelTableEntry> {
 public:
  DedupTunnel(TiLfaTunnelTableEntry entry, Tunnel::TunnelTable::TunnelId tunnelId)
      : DedupHandle(std::move(entry)), tunnelId_(tunnelId) {}

  Tunnel::TunnelTable::TunnelId tunnelId() const { return tunnelId_; }
  // The tunnel's via and backup via. The entry's tunnelId is not set: see tunnelId().
  const TiLfaTunnelTableEntry& tunnelEntry() const { return content(); }

 private:
  const Tunnel::TunnelTable::TunnelId tunnelId_;
};

// The only writer of the TI-LFA tunnel table: all protected routes with the same two vias share a tunnel, whatever
// their IGP and kind.
//
// All packets of a protected route go through its tunnel, so the tunnel has to stand for as long as the route may be in
// the output LFIBs. In a graceful restart these keep withdrawn routes until LfibSplitCleanup lets them go. So until
// then the table itself holds each tunnel that it makes.
class DedupTunnelTable final : public Lumo::Object {
 public:
  // cleanup: given in a graceful restart only. Without it, a tunnel is removed as soon as its last reference goes.
  explicit DedupTunnelTable(Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tunnelTable,
                            Ptr<const LfibSplitCleanup> cleanup = nullptr);

  // The tunnel with the entry's vias; it is in the table when this returns.
  Ptr<const DedupTunnel> dedup(const TiLfaTunnelTableEntry& entry);
  using TunnelIds = std::set<Tunnel::TunnelTable::TunnelId>;
  // Numbers new tunnels from after these. Label routes or IGP tunnels that an earlier run has published still lead into
  // them: a new tunnel with the same number would get their packets.
  void skipNumbersOf(const TunnelIds& inUse);
  // Removes the tunnels that an earlier run has left in the table, but for those in use, and lets go of those that the
  // table itself holds.
  void removeStaleTunnels(const TunnelIds& inUse = {});
  bool hasStaleTunnels() const { return !staleTunnels_.empty(); }
  // For the end of the agent: from now on a tunnel stays in the table when its last reference goes.
  void disownTunnels() { dedupTable_.disownAll(); }

 private:
  void handleInsert(TiLfaTunnelTableEntry entry, const DedupTunnel& tunnel);
  void remove(Tunnel::TunnelTable::TunnelId tunnelId);

  const Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tunnelTable_;
  const Ptr<const LfibSplitCleanup> cleanup_;
  TunnelIds staleTunnels_;  // of an earlier run, and still in tunnelTable_
  // Declared before dedupTable_, and so destroyed after it. By then dedupTable_ has disowned the tunnels, and they stay
  // in tunnelTable_; otherwise the release of these references would remove them.
  std::vector<Ptr<const DedupTunnel>> held_;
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
// Where that is also the label of the via, the route swaps to it as it would without a backup, and the tunnel adds only
// the repair stack: all such routes share the tunnel. Otherwise the route pops its label, and the tunnel puts on the
// label of the via, or, on the repair path, that of the Q node beneath the repair stack. There is no backup when the
// repair stack has no room for the Q node's label.
Backup computeBackup(DedupTunnelTable& tunnels, const Mpls::Via& primary, const RepairVia& repairVia,
                     Zonet::MplsLabel qNodeLabel);

}  // namespace MplsAgent::TiLfa
