/*
 * Keeps use counts and content lookups in step with an LFIB by handling a change as an entry
 * before and an entry now. A route counts towards its via set, and a via set counts towards its
 * vias only while it has routes. What the LFIB holds at the start goes through the same handlers,
 * with no entry before. A key's count may change before its entry arrives.
 */
#include "platform/mpls/writer/LfibUsage.h"

namespace Mpls {
LfibUsage::LfibUsage(const Lumo::Ptr<LfibStatus>& lfib) : lfib_(*lfib) {
  LfibStatus::viaTables([&]<class Table>() {
    watch<Table>(
        lfib, [this](const LfibViaKey& key, const typename Table::Before* before) { handleVia<Table>(key, before); });
  });
  watch<LfibStatus::viaSetAttr>(
      lfib, [this](const LfibViaSetKey& key, const LfibViaSet* before) { handleViaSet(key, before); });
  watch<LfibStatus::lfibRouteAttr>(lfib,
                                   [this](const RouteKey& key, const LfibRoute* before) { handleRoute(key, before); });
}

void LfibUsage::handleInitialized() {
  LfibStatus::viaTables([&]<class Table>() {
    for (const auto& via : Table::of(lfib_)) handleVia<Table>(via.key(), nullptr);
  });
  for (const LfibViaSet& viaSet : lfib_.viaSet()) handleViaSet(viaSet.key(), nullptr);
  for (const LfibRoute& route : lfib_.lfibRoute()) handleRoute(route.key(), nullptr);
}

LfibViaSetKey LfibUsage::viaSetKey(const LfibViaSet& viaSet) const {
  return viaSets_.find(contentHash(viaSet), [&](const LfibViaSetKey& key) {
    const LfibViaSet* other = LfibStatus::viaSetAttr::read(lfib_, key);
    return other && other->sameVias(viaSet) && key.source == viaSet.key().source &&
           key.viaSetType == viaSet.key().viaSetType;
  });
}

// Vias and backups run through as one list, so the number of backups starts the hash, to tell one
// via with one backup from two vias. A single via without backups gives 0 * factor + via.hash(),
// the via's own hash.
size_t LfibUsage::contentHash(const LfibViaSet& viaSet) {
  size_t hash = viaSet.backupViaKeys();
  for (const LfibViaKey& via : viaSet.viaAndBackupKey()) hash = hash * 0x9e3779b1u + via.hash();
  return hash;
}

void LfibUsage::handleRoute(const RouteKey& key, const LfibRoute* before) {
  const LfibRoute* now = LfibStatus::lfibRouteAttr::read(lfib_, key);
  if (now && before && now->viaSetKey == before->viaSetKey) return;
  if (now) useViaSet(now->viaSetKey, 1);
  if (before) useViaSet(before->viaSetKey, -1);
}

void LfibUsage::handleViaSet(const LfibViaSetKey& key, const LfibViaSet* before) {
  const LfibViaSet* now = LfibStatus::viaSetAttr::read(lfib_, key);
  // The surplus still reflects the state before this change. An old entry with two routes has
  // surplus 1, and 1 + 1 gives 2 uses; for a new entry the surplus is the uses themselves.
  const bool hasRoutes = viaSetUses_.surplus(key) + (before ? 1 : 0) > 0;
  if (now) {
    viaSets_.insert(contentHash(*now), key);
    if (hasRoutes) useVias(*now, 1);
    if (!before) viaSetUses_.add(key, -1);
  }
  if (before) {
    viaSets_.remove(contentHash(*before), key);
    if (hasRoutes) useVias(*before, -1);
    if (!now) viaSetUses_.add(key, 1);
  }
}

template <class Table>
void LfibUsage::handleVia(const LfibViaKey& key, const typename Table::Before* before) {
  const auto* now = Table::read(lfib_, key);
  if (now) vias_.insert(contentHash(key, *now), key);
  if (before) vias_.remove(contentHash(key, *before), key);
  if (!now != !before) viaUses_.add(key, now ? -1 : 1);
}

void LfibUsage::useViaSet(const LfibViaSetKey& key, int32_t change) {
  const LfibViaSet* viaSet = LfibStatus::viaSetAttr::read(lfib_, key);
  const int32_t routes = viaSetUses_.add(key, change) + 1;
  // Only the first route to come and the last to go touch the vias. If the via set is absent,
  // handleViaSet() catches up when it arrives.
  if (viaSet && routes == (change > 0 ? 1 : 0)) useVias(*viaSet, change);
}

void LfibUsage::useVias(const LfibViaSet& viaSet, int32_t change) {
  for (const LfibViaKey& via : viaSet.viaAndBackupKey()) viaUses_.add(via, change);
}

}  // namespace Mpls
