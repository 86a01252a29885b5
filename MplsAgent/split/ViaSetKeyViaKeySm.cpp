/*
 * Keeps the relation from via sets to their vias in step with the LFIB. A change of a via set is
 * split into pairs, and each pair is checked against the LFIB at that moment before its link is
 * set or removed.
 */
#include "MplsAgent/split/ViaSetKeyViaKeySm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("ViaSetKeyViaKeySm");

using Mpls::LfibStatus;
using Mpls::LfibViaKey;
using Mpls::LfibViaSet;

namespace {
// An empty key among the backups stands for no via.
bool lists(const LfibViaSet& viaSet, const LfibViaKey& via) {
  return std::ranges::count(viaSet.viaKey(), via) || (via && std::ranges::count(viaSet.backupViaKey(), via));
}
}  // namespace

ViaSetKeyViaKeySm::ViaSetKeyViaKeySm(Ptr<const LfibStatus> lfib, Ptr<LfibViaSetKeyViaKeyInfoColl> output)
    : lfib_(std::move(lfib)), output_(std::move(output)) {
  watch<LfibStatus::viaSetAttr>(lfib_, [this](const Mpls::LfibViaSetKey& key) { handleViaSet(key); });
}

void ViaSetKeyViaKeySm::handleInitialized() {
  TRACE_HANDLER();
  // Covers via sets that went away before this machine started: the loop below visits only those
  // that the LFIB still has.
  for (const auto& [viaSetKey, viaKey] : output_->links()) processViaSetKeyViaKey(viaSetKey, viaKey);
  for (const LfibViaSet& viaSet : lfib_->viaSet()) handleViaSet(viaSet.key());
}

// The via set gets its new vias before it loses the old ones.
void ViaSetKeyViaKeySm::handleViaSet(const Mpls::LfibViaSetKey& key) {
  TRACE_HANDLER(key);
  // A copy, so both loops see the same vias even if a watcher of the output changes the LFIB
  // meanwhile.
  const LfibViaSet now = lfib_->viaSet(key);
  for (const LfibViaKey& via : now.viaAndBackupKey()) processViaSetKeyViaKey(key, via);
  // If the vias go from {a, b} to {b, c}, the first loop links b and c, and this one removes a.
  for (const LfibViaKey& via : output_->values(key))
    if (!lists(now, via)) processViaSetKeyViaKey(key, via);
}

void ViaSetKeyViaKeySm::processViaSetKeyViaKey(const Mpls::LfibViaSetKey& viaSetKey, const LfibViaKey& viaKey) {
  TRACE_HANDLER(viaSetKey, viaKey);
  const LfibViaSet* viaSet = LfibStatus::viaSetAttr::read(*lfib_, viaSetKey);
  if (viaSet && lists(*viaSet, viaKey))
    output_->linkIs(viaSetKey, viaKey);
  else
    output_->linkDel(viaSetKey, viaKey);
}

}  // namespace MplsAgent
