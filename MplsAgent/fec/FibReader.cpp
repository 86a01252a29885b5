/*
 * Finds the route of a FEC and picks the usable primary vias of an adjacency. While srStatus is
 * set, it alone gives the routes; otherwise they come from the IPv4 or IPv6 table, and a missing
 * table gives an empty Route. The fecId in the route is what leads a caller to the adjacency.
 */
#include "MplsAgent/fec/FibReader.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

using Memtab::Fib::Route;
using Memtab::Fib::RouteTable;

TRACE_MODULE("FibSm");

static Route fibRouteFromSrRoute(const Mpls::FwdEqvClass& fec, const auto& srRoute) {
  return {fec.prefix(), srRoute.fecId, srRoute.metricPref};
}

Route FibReader::getRoute(const Mpls::FwdEqvClass& fec) const {
  if (!srStatus) {
    const RouteTable* table = routeStatus.get();
    if (fec.prefix().af() != Zonet::AddressFamily::ipv4) table = route6Status.get();
    return table ? table->route(fec.prefix()) : Route();
  }
  if (const auto route = srStatus->srRouteForPfxAlgoFind({fec.prefix(), fec.algoId()}))
    return fibRouteFromSrRoute(fec, *route);
  // Only a FEC with algoId() 0 falls back to the plain route of its prefix. With 128, a FEC that
  // the first search misses gets an empty Route.
  const auto route = fec.algoId() ? std::nullopt : srStatus->srRouteFind(fec.prefix());
  return route ? fibRouteFromSrRoute(fec, *route) : Route();
}

bool FibReader::isDeferred(const Mpls::FwdEqvClass& fec) const {
  if (!srStatus) return false;
  if (fec.fecType() == Mpls::prefixAlgoFec()) return srStatus->srRouteForPfxAlgo({fec.prefix(), fec.algoId()}).deferred;
  return srStatus->srRoute(fec.prefix()).deferred;
}

bool FibReader::isPopAndLookup(const Mpls::FwdEqvClass& fec) const {
  return srStatus && srStatus->srRoute(fec.prefix()).popAndLookup;
}

static bool fibViaIsValid(const Memtab::Fib::Via& via) {
  if (Interface::isManagementOrInternalInterface(via.intf)) {
    TRACE_DECISION("skip management or internal intf {}", via.intf);
    return false;
  }
  if (via.mplsLabel.isOnWire()) TRACE_DECISION("skip via with MPLS label {} label={}", via.hop, via.mplsLabel);
  return !via.mplsLabel.isOnWire();
}

// No value means that no via was usable; an empty set means that only backup vias were. With
// primaryVias() 1, a management interface first and a usable backup second, valid is 1 and the
// result is empty, so FibFecIdInfoSm clears its vias instead of keeping them.
std::optional<FecIdInfo::Vias> primaryFibVias(const Memtab::Fib::Fec& adjacency) {
  TRACE_HANDLER("fecVia: {}", adjacency.fecId);
  FecIdInfo::Vias result;
  uint32_t valid = 0;
  for (uint32_t i = 0; i < adjacency.via.size(); ++i) {
    TRACE_DECISION("hop: {}", adjacency.via[i].hop);
    if (!fibViaIsValid(adjacency.via[i])) continue;
    ++valid;
    const Mpls::FibVia via = adjacency.via[i].fibVia();
    if (i < adjacency.primaryVias()) {
      TRACE_DECISION("Adding Via: {}", via);
      result.insert(via);
    } else {
      TRACE_DECISION("Skipping backup via: {}", via);
    }
  }
  TRACE_DECISION("vias: {}", valid);
  if (!valid) return std::nullopt;
  return result;
}

}  // namespace MplsAgent
