#pragma once
#include "platform/tunnel/IgpTunnelTable.h"

namespace Tunnel::TunnelTable {

// A protected next hop: the hardware sends over `via`, and over `backupVia` as soon as the link of `via` is down.
struct TiLfaTunnelTableEntry {
  TunnelId tunnelId;
  TunnelEntryPref tunnelPref = 0xffffffff;  // no route resolves over this tunnel, as it has no end point
  MplsVia via;
  MplsVia backupVia;
  bool hasBackupVia = false;
  uint32_t seqNo = 0;
  KIV_FIELDS(Tunnel::TunnelTable::TiLfaTunnelTableEntry, tunnelId, tunnelPref, via, backupVia, hasBackupVia, seqNo)

  const TunnelId& key() const { return tunnelId; }
};

class TiLfaTunnelTable final : public Kiv::Entity {
  KIV_TABLE(TiLfaTunnelTableEntry, entry)
};

}  // namespace Tunnel::TunnelTable
