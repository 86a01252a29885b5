/*
 * Turns a whole route into entries of the LFIB and clears up what the route leaves behind.
 * lfibRouteIs() gets a via set from viaSetFor(), which first has viasOf() find or write the vias,
 * then reuses, rewrites or adds a via set. Only after the route points to its new via set is the
 * old one left. The decisions rest on LfibUsage, whose counts must already include the write just
 * made when the next step asks for them.
 */
#include "platform/mpls/writer/LfibWriter.h"

#include "platform/mpls/writer/LfibWriterState.h"

namespace Mpls {
namespace {

const Lumo::Ptr<LfibUsage>& usageOf(const Lumo::Ptr<LfibStatus>& lfib) {
  auto& usage = LfibWriterState::of(lfib).usage;
  if (!usage) usage = Kiv::machine<LfibUsage>(lfib);
  return usage;
}

}  // namespace

// usageOf() reads the member, not the moved-from parameter, so lfib_ must stay declared before
// usage_.
LfibWriter::LfibWriter(Lumo::Ptr<LfibStatus> lfib) : lfib_(std::move(lfib)), usage_(usageOf(lfib_)) {}
LfibWriter::~LfibWriter() = default;

void LfibWriter::lfibRouteIs(const ConsolidatedLfibRoute& route) {
  const LfibRoute* found = LfibStatus::lfibRouteAttr::read(*lfib_, route.routeKey);
  const LfibViaSetKey before = found ? found->viaSetKey : LfibViaSetKey();
  const LfibViaSetKey now = viaSetFor(route, before);
  lfib_->lfibRouteIs({route.routeKey, now, route.source, route.fec, route.metric, route.ucmp, route.versionId});
  // An equal key means that the via set was kept or rewritten in place, so there is nothing to
  // leave. The default key means that the route is new.
  if (before && before != now) leaveViaSet(before);
}

void LfibWriter::lfibRouteDel(const RouteKey& key) {
  const LfibRoute* found = LfibStatus::lfibRouteAttr::read(*lfib_, key);
  if (!found) return;
  const LfibViaSetKey viaSet = found->viaSetKey;
  lfib_->lfibRouteDel(key);
  leaveViaSet(viaSet);
}

void LfibWriter::lfibRouteDelAll() {
  for (const LfibRoute& route : lfib_->lfibRoute()) lfibRouteDel(route.key());
  // Reservations end before the sweep, which would otherwise pass over their entries. The sweep
  // also takes via sets that canDeleteOldViaSet() had kept.
  reservedViaSetKeyDelAll();
  reservedViaKeyDelAll();
  for (const LfibViaSet& viaSet : lfib_->viaSet()) maybeDelLfibViaSet(viaSet.key());
  LfibStatus::viaTables([&]<class Table>() {
    for (const auto& via : Table::of(*lfib_)) maybeDelLfibVia(via.key());
  });
}

void LfibWriter::maybeDelLfibViaSet(const LfibViaSetKey& key) {
  if (usage_->routes(key) == 0 && !isReservedViaSetKey(key)) lfib_->viaSetDel(key);
}

void LfibWriter::maybeDelLfibVia(const LfibViaKey& key) {
  // For a key that the LFIB lacks, used() is true, since a surplus of 0 gives 0 + 1 > 0. So a via
  // listed both as via and as backup is deleted once and then passed over.
  if (usage_->used(key) || isReservedViaKey(key)) return;
  LfibStatus::viaTable(key.viaType, [&]<class Table>() { Table::del(*lfib_, key); });
}

LfibViaSetKey LfibWriter::viaSetFor(const ConsolidatedLfibRoute& route, const LfibViaSetKey& present) {
  if (const LfibViaSetKey reserved = maybeGetReservedViaSetKey(route, false)) return reserved;
  LfibViaSet viaSet = viasOf(route);
  if (const LfibViaSetKey same = usage_->viaSetKey(viaSet)) return same;
  const LfibViaSet before = lfib_->viaSet(present);
  // Source and type are part of the key, so a route that changes either can't keep its via set.
  // With two routes on it, a rewrite would change the other route too.
  const bool rewrite = before.key() && present.source == route.source && present.viaSetType == route.viaSetType &&
                       usage_->routes(present) == 1 && !isReservedViaSetKey(present) &&
                       !shouldCreateNewViaSet(route, before);
  viaSet.keyIs(rewrite ? present : indexAllocator(route.source)->getViaSetKey(route.viaSetType));
  lfib_->viaSetIs(viaSet);
  // Only now do the counts reflect the new list, so vias that are in both lists stay.
  if (rewrite) dropVias(before);
  return viaSet.key();
}

LfibViaSet LfibWriter::viasOf(const ConsolidatedLfibRoute& route) {
  LfibViaSet result(LfibViaSetKey{0, route.source, route.viaSetType});
  // The order of these calls decides which vias are cut when there are too many: the multicast
  // ones go first.
  addVias<LfibStatus::mplsViaAttr>(route.mplsVia, LfibViaType::mpls, result);
  addVias<LfibStatus::extFecViaAttr>(route.extFecVia, LfibViaType::extFec, result);
  addVias<LfibStatus::ipLookupViaAttr>(route.ipLookupVia, LfibViaType::ipLookup, result);
  addVias<LfibStatus::multicastIpLookupViaAttr>(route.multicastIpLookupVia, LfibViaType::multicastIpLookup, result);
  if (route.backupIpLookupVias() == 0) return result;

  const LfibViaSetKey reserved = maybeGetReservedViaSetKey(route, true);
  LfibViaSet backups = reserved ? lfib_->viaSet(reserved) : LfibViaSet(result.key());
  if (!reserved) addVias<LfibStatus::ipLookupViaAttr>(route.backupIpLookupVia, LfibViaType::ipLookup, backups);
  for (const LfibViaKey& via : backups.viaKey()) result.backupViaKeyIs(result.backupViaKeys(), via);
  return result;
}

template <class Table, class Vias>
void LfibWriter::addVias(const Vias& vias, LfibViaType type, LfibViaSet& viaSet) {
  for (const auto& via : vias) {
    // This comes before viaKeyFor(), which would write a via that no via set lists.
    if (viaSet.viaKeys() == LfibViaSet::maxVias) return;
    viaSet.viaKeyIs(viaSet.viaKeys(), viaKeyFor<Table>(via, {viaSet.key().source, type, 0}));
  }
}

template <class Table, class Via>
LfibViaKey LfibWriter::viaKeyFor(const Via& via, LfibViaKey kind) {
  if constexpr (std::is_same_v<Via, LfibIpLookupVia>) {
    if (const LfibViaKey reserved = maybeGetReservedIpLookupViaKey(via)) return reserved;
    if (via.viaKey.viaType != LfibViaType::none) kind.viaType = via.viaKey.viaType;
  }
  // This also finds a via written a moment ago for the same route, so an IP lookup that is both
  // via and backup gets one entry.
  if (const LfibViaKey same = usage_->viaKey<Table>(kind, via)) return same;
  Via added = via;
  added.viaKey = indexAllocator(kind.source)->getViaKey(kind.viaType);
  const LfibViaKey key = added.viaKey;
  Table::is(*lfib_, std::move(added));
  return key;
}

void LfibWriter::leaveViaSet(const LfibViaSetKey& key) {
  if (usage_->routes(key) > 0 || isReservedViaSetKey(key) || !canDeleteOldViaSet(key)) return;
  // The copy keeps the list of vias beyond the deletion. The via set goes first, so that it never
  // lists a via already deleted here.
  const LfibViaSet gone = lfib_->viaSet(key);
  lfib_->viaSetDel(key);
  dropVias(gone);
}

void LfibWriter::dropVias(const LfibViaSet& gone) {
  for (const LfibViaKey& via : gone.viaAndBackupKey()) maybeDelLfibVia(via);
}

Lumo::Ptr<LfibViaIndexAllocator> LfibWriter::indexAllocator(LFib::Source source) const {
  return lfibViaIndexAllocatorFactory(source, lfib_);
}

Lumo::Ptr<LfibWriter> lfibWriterFactory(const Lumo::Ptr<LfibStatus>& lfib) { return Lumo::make<LfibWriter>(lfib); }

}  // namespace Mpls
