/*
 * Turns the repair path index of a FEC into a TI-LFA backup. Index and algorithm select a repair
 * via, the Q node of that via must have sent one label for the FEC, and computeBackup() makes the
 * tunnel from both. A condition that fails gives an empty Backup, so the caller sees a single form
 * of "not protected"; only a missing tunnel table is fatal.
 */
#include "MplsAgent/lfibgen/FecRepairs.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibGenSm");

const TiLfa::RepairVia* repairViaOf(const FecConfig& fecConfig, const LfibGenConfig& config) {
  if (!config.pqStatus() || fecConfig.repairPathIdx() == Cspf::Lfa::kNoPqIdx) return nullptr;
  return TiLfa::PqStatus::repairViaAttr::read(*config.pqStatus(),
                                              {fecConfig.repairPathIdx(), fecConfig.fwdEqvClass().algoId()});
}

// The router's label for the FEC; "no label" unless it has sent exactly one.
static Zonet::MplsLabel onlyLabelOf(const Mpls::RouterId& router, const Mpls::FwdEqvClass& fec,
                                    const Ptr<Mpls::LabelBindingTableColl>& peers) {
  const auto binding = peers ? peers->binding(router, fec) : nullptr;
  // Two label stacks give the same result as none. Of a single stack only the top label is used.
  return binding && binding->mplsLss() == 1 ? binding->mplsLs()[0].top() : Zonet::MplsLabel();
}

TiLfa::Backup computeTiLfaTunnelForFec(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet,
                                       const LfibGenConfig& config) {
  const Mpls::FwdEqvClass& fec = fecConfig.fwdEqvClass();
  if (fecConfig.repairPathIdx() == Cspf::Lfa::kNoPqIdx) {
    TRACE_DECISION("FecConfig does not point to a repair path index");
    return {};
  }
  // A via set without vias ends here too, so begin() below has a via to point to.
  if (viaSet.vias() != 1) {
    TRACE_DECISION("Multiple primary vias for index {}", fecConfig.repairPathIdx());
    return {};
  }
  const TiLfa::RepairVia* found = repairViaOf(fecConfig, config);
  if (!found) {
    TRACE_DECISION("No repair via for index {} and algo {}", fecConfig.repairPathIdx(), fec.algoId());
    return {};
  }
  // Copied, because the pointer is valid only until the PQ status next changes.
  const TiLfa::RepairVia repairVia = *found;
  const Zonet::MplsLabel qNodeLabel = onlyLabelOf(repairVia.qNode, fec, config.peerLabelBindingTable());
  if (!qNodeLabel.isOnWire()) {
    TRACE_DECISION("No Q node binding for fwdEqvClass {} for Q node: {}", fec, repairVia.qNode);
    return {};
  }
  if (!config.dedupTiLfaTunnelTable()) Lumo::fatal("dedupTiLfaTunnelTable()");
  TiLfa::Backup backup = computeBackup(*config.dedupTiLfaTunnelTable(), *viaSet.via().begin(), repairVia, qNodeLabel);
  if (backup) {
    TRACE_DECISION("Bypass via for FecConfig {}: {}, {}, {}", fec, repairVia.nexthopIp, repairVia.nexthopIntf,
                   backup.tunnel->tunnelEntry().backupVia.labelOperation);
    TRACE_DECISION("FecConfig {} assigned repair tunnel {}", fec, backup.bypassVia.intf.shortName());
  }
  return backup;
}

}  // namespace MplsAgent
