#pragma once
#include "MplsAgent/state/DedupTunnelTable.h"
#include "MplsAgent/state/FecConfig.h"
#include "MplsAgent/state/LfibGenConfig.h"

// What the repair path that TI-LFA has chosen for a FEC means for its label routes.
namespace MplsAgent {

// The repair via under the FEC's repairPathIdx; null when there is none. Valid until config.pqStatus() next changes.
const TiLfa::RepairVia* repairViaOf(const FecConfig& fecConfig, const LfibGenConfig& config);

// The tunnel that protects the FEC's only via, and the via that leads into the tunnel. None for a FEC with several
// vias, which protect each other, and none unless the Q node has sent exactly one label for the FEC.
TiLfa::Backup computeTiLfaTunnelForFec(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet,
                                       const LfibGenConfig& config);

}  // namespace MplsAgent
