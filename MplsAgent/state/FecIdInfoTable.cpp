/*
 * Moves a FEC between adjacencies, keeping its fecId entry and the route sets in step and dropping
 * an adjacency that has lost its last FEC.
 */
#include "MplsAgent/state/FecIdInfoTable.h"

namespace MplsAgent {

Ptr<FecIdInfo> FecIdInfoTable::routeIs(const Mpls::FwdEqvClass& fec, Memtab::Fib::FecId adjacency) {
  const Memtab::Fib::FecId before = fecId(fec);
  if (before == adjacency) return nullptr;
  if (const auto left = fecIdInfo(before)) {
    left->routeDel(fec);
    if (!left->routes()) fecIdInfoDel(before);
  }
  if (!adjacency) {
    fecIdDel(fec);
    return nullptr;
  }
  // Has to be asked before fecIdInfoIs creates the entry.
  const bool known = fecIdInfoHas(adjacency);
  auto info = fecIdInfoIs(adjacency);
  info->routeIs(fec);
  fecIdIs(fec, adjacency);
  return known ? nullptr : info;
}

}  // namespace MplsAgent
