/*
 * Writes the vias of via sets into FecConfigs: a prefix names a via set by index, and the set
 * names its vias and perhaps a backup set. Changes of the three watched tables queue prefixes, and
 * processPrefix() later reads the tables afresh and writes the result. To get from a changed via
 * set back to its prefixes, two link tables record which prefix uses which set and which set uses
 * which backup. processPrefix() adds these links, and the handlers remove one when the entry
 * behind it changes or goes.
 */
#include "MplsAgent/sources/LfibL3ViaSetInfoSm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FibVia;
using Mpls::L3ViaSetInfo;
using Mpls::PrefixViaSetIndexEntry;
using Mpls::PrefixViaSetIndexInfo;

TRACE_MODULE("LfibL3ViaSetInfoSm");

namespace {

// The vias that labelled packets can take, sorted.
FecConfig::Vias usableVias(const Mpls::L3ViaSetInfoEntry& viaSet) {
  FecConfig::Vias usable;
  for (const FibVia& via : viaSet.via) {
    if (Interface::isManagementOrInternalInterface(via.intf))
      TRACE_DECISION("Skip unusable intfId {}, {}", via.nextHop, via.intf);
    else
      usable.push_back(via);
  }
  // write() looks vias up with a binary search, which needs this order.
  std::sort(usable.begin(), usable.end());
  return usable;
}

void write(FecConfig& fecConfig, const FecConfig::Vias& vias, bool popAndLookup, bool backupPopAndLookup) {
  // A copy, as the deletions below change the FecConfig's own list. With A, B, C before and B, D
  // wanted, C and A are deleted and then B and D are set.
  const FecConfig::Vias before = fecConfig.viaAllIntf();
  for (uint32_t i = before.size(); i-- > 0;) {  // from the end, so that fewer of the FecConfig's vias have to move up
    const FibVia& via = before[i];
    if (std::binary_search(vias.begin(), vias.end(), via)) continue;
    TRACE_DECISION("Remove {}, {}", via.nextHop, via.intf);
    fecConfig.viaAllIntfDel(via);
  }
  for (const FibVia& via : vias) {
    TRACE_DECISION("Add {}, {} ({})", via.nextHop, via.intf, via.weight);
    fecConfig.viaAllIntfIs(via);
  }
  TRACE_DECISION("Update popAndLookupRoute: {}", popAndLookup);
  fecConfig.popAndLookupRouteIs(popAndLookup);
  TRACE_DECISION("Update backupPopAndLookupRoute: {}", backupPopAndLookup);
  fecConfig.backupPopAndLookupRouteIs(backupPopAndLookup);
  // Comes last, so that whoever reacts to the change number finds the vias and both flags written.
  // It rises even if nothing differed.
  fecConfig.changeNumInc(1);
}

// The rule that BGP has broken in the via set, as a text for the trace; null for a valid one.
const char* flawOf(const Mpls::L3ViaSetInfoEntry& viaSet) {
  // Index 0 stands for no via set, so it may carry neither vias nor an IP lookup.
  if (viaSet.viaSetIndex == 0 && !viaSet.via.empty()) return "0 == viaSetEntry.l3ViaSets()";
  if (viaSet.viaSetIndex == 0 && viaSet.ipLookupVia) return "!viaSetEntry.ipLookupVia()";
  // A set may not be its own backup: index 5 with backup 5 is flawed, while 5 with backup 0 is
  // valid and has no backup.
  return viaSet.backupViaSetIndex == viaSet.viaSetIndex ? "newBackupVsi != vsi" : nullptr;
}

}  // namespace

LfibL3ViaSetInfoSm::LfibL3ViaSetInfoSm(Ptr<const PrefixViaSetIndexInfo> prefixViaSetIndexInfo,
                                       Ptr<const L3ViaSetInfo> l3ViaSetInfo, Ptr<FecConfigMap> fecConfigMap,
                                       const Ptr<Zok::TaskScheduler>& scheduler)
    : prefixViaSetIndexInfo_(std::move(prefixViaSetIndexInfo)),
      l3ViaSetInfo_(std::move(l3ViaSetInfo)),
      fecConfigMap_(std::move(fecConfigMap)),
      prefixWorkQueue_(this, scheduler, "LfibL3ViaSetInfoSm-prefixWorkQueue",
                       [this](const Prefix& prefix) { processPrefix(prefix); }),
      changedViaSets_(this, scheduler, "LfibL3ViaSetInfoSm-viaSets", viaSetIndexToPrefix_,
                      [this](Index, const Prefix& prefix) { prefixWorkQueue_.add(prefix); }),
      changedBackups_(this, scheduler, "LfibL3ViaSetInfoSm-backups", backupToViaSetIndex_,
                      [this](Index, Index user) {
                        // A changed backup reaches the prefixes in two steps: if set 5 has backup
                        // 9, a change of 9 queues 5 here, and 5 then queues its prefixes.
                        changedViaSets_.add(user);
                        if (!viaSetIndexToPrefix_->keyHas(user))
                          TRACE_DECISION("Nothing added to workqueue for viaSetIndex {}", user);
                      }),
      start_(this, scheduler, "LfibL3ViaSetInfoSm-start") {
  watch<PrefixViaSetIndexInfo::prefixViaSetIndexAttr>(
      prefixViaSetIndexInfo_, [this](const Prefix& prefix, const PrefixViaSetIndexEntry* before) {
        handlePrefixViaSetIndexInfo(prefix, before);
      });
  watch<L3ViaSetInfo::viaSetAttr>(l3ViaSetInfo_, [this](Index index, const ViaSet* before) {
    handleViaSetIndexAsPrimary(index, before);
    handleViaSetIndexAsBackup(index);
  });
  watch<FecConfigMap::fecConfigAttr>(fecConfigMap_,
                                     [this](const Mpls::FwdEqvClass& fec) { prefixWorkQueue_.add(fec.prefix()); });
}

void LfibL3ViaSetInfoSm::handleInitialized() {
  start_.add(fecConfigMap_->fecConfig(),
             [this](const FecConfig& fecConfig) { processPrefix(fecConfig.fwdEqvClass().prefix()); });
}

void LfibL3ViaSetInfoSm::handlePrefixViaSetIndexInfo(const Prefix& prefix, const PrefixViaSetIndexEntry* before) {
  // This comes before the FecConfig check, so that the link also goes for a prefix without a
  // FecConfig. processPrefix() makes the new link.
  if (before) viaSetIndexToPrefix_->linkDel(before->viaSetIndex, prefix);
  if (!fecConfigMap_->fecConfigHas(prefix)) return;
  TRACE_HANDLER(prefix);
  const PrefixViaSetIndexEntry* now = entryOf(prefix);
  if (!now)
    TRACE_DECISION("remove");
  else
    TRACE_DECISION("add / update");
  if (now && before) TRACE_DECISION("ViaSetIndex changed {} -> {}", before->viaSetIndex, now->viaSetIndex);
  prefixWorkQueue_.add(prefix);
}

void LfibL3ViaSetInfoSm::handleViaSetIndexAsPrimary(Index index, const ViaSet* before) {
  TRACE_HANDLER(index);
  if (before) backupToViaSetIndex_->linkDel(before->backupViaSetIndex, index);
  changedViaSets_.add(index);
  if (!viaSetIndexToPrefix_->keyHas(index)) TRACE_DECISION("nothing added to workqueue");
  const ViaSet* now = L3ViaSetInfo::viaSetAttr::read(*l3ViaSetInfo_, index);
  if (!now) {
    TRACE_DECISION("Delete viaSetIndex {}", index);
    return;
  }
  TRACE_DECISION("Add / update viaSetIndex {}", index);
  if (const char* flaw = flawOf(*now)) TRACE_AT(0, "via set {} is left out: {}", index, flaw);
  if (before && before->backupViaSetIndex != now->backupViaSetIndex)
    TRACE_DECISION("backup viaSetIndex changed {} -> {}", before->backupViaSetIndex, now->backupViaSetIndex);
}

void LfibL3ViaSetInfoSm::handleViaSetIndexAsBackup(Index index) {
  TRACE_HANDLER(index);
  changedBackups_.add(index);
  if (!backupToViaSetIndex_->keyHas(index)) TRACE_DECISION("Nothing added to workqueue");
}

void LfibL3ViaSetInfoSm::processPrefix(const Prefix& prefix) {
  TRACE_HANDLER(prefix);
  const Ptr<FecConfig> fecConfig = fecConfigMap_->fecConfig(prefix);
  const PrefixViaSetIndexEntry* entry = entryOf(prefix);
  if (!fecConfig) {
    TRACE_DECISION("FecConfig not found");
    if (entry) viaSetIndexToPrefix_->linkDel(entry->viaSetIndex, prefix);
    return;
  }
  if (!entry) {
    TRACE_DECISION("Missing PrefixViaSetIndexEntry");
    // No entry is a definite answer, so the vias and flags are cleared. A missing via set below is
    // taken as one yet to come, and the old vias stay.
    return write(*fecConfig, {}, false, false);
  }
  // The link must exist before the via set is looked for: when a missing set arrives, only the
  // link leads back to this prefix.
  viaSetIndexToPrefix_->linkIs(entry->viaSetIndex, prefix);
  const ViaSet* primary = viaSet(entry->viaSetIndex);
  if (!primary) {
    TRACE_DECISION("Missing L3ViaSetInfoEntry {}", entry->viaSetIndex);
    return;
  }
  const ViaSet* backup = viaSet(primary->backupViaSetIndex);
  if (primary->backupViaSetIndex) {
    backupToViaSetIndex_->linkIs(primary->backupViaSetIndex, primary->viaSetIndex);
    if (!backup) {
      TRACE_DECISION("Missing backup L3ViaSetInfoEntry {}", primary->backupViaSetIndex);
      return;
    }
  }
  // Of the backup set only the IP lookup flag is used, not its vias. Still, nothing is written
  // until a named backup is there.
  write(*fecConfig, usableVias(*primary), primary->ipLookupVia, backup && backup->ipLookupVia);
}

const PrefixViaSetIndexEntry* LfibL3ViaSetInfoSm::entryOf(const Prefix& prefix) const {
  return PrefixViaSetIndexInfo::prefixViaSetIndexAttr::read(*prefixViaSetIndexInfo_, prefix);
}

// Null when the via set is missing, or breaks a rule.
const LfibL3ViaSetInfoSm::ViaSet* LfibL3ViaSetInfoSm::viaSet(Index index) const {
  // Index 0 gives null here, which is how a set without a backup passes through processPrefix().
  const ViaSet* found = index ? L3ViaSetInfo::viaSetAttr::read(*l3ViaSetInfo_, index) : nullptr;
  return found && !flawOf(*found) ? found : nullptr;
}

}  // namespace MplsAgent
