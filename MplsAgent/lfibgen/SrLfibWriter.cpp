/*
 * Hands the routes and deletions of prefix segments on to ExtFecLfibWriter, traces them, and
 * decides when a route needs a via set of its own making.
 */
#include "MplsAgent/lfibgen/SrLfibWriter.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsLfibWriter");

void SrLfibWriter::lfibRouteIs(const Mpls::ConsolidatedLfibRoute& route) {
  TRACE_AT(0, "lfibRouteIs routeKey: {} source: {} fec: {}", route.routeKey, route.source, route.fec);
  if (!route.extFecVias()) return ExtFecLfibWriter::lfibRouteIs(route);
  LUMO_ASSERT(route.extFecVias() == 1);
  // Read before the write, since comparing the two tells whether the write changed the route. An
  // unchanged route is not traced as added.
  const Mpls::LfibRoute before = lfib()->lfibRoute(route.routeKey);
  ExtFecLfibWriter::lfibRouteIs(route);
  if (const Mpls::LfibRoute now = lfib()->lfibRoute(route.routeKey); now != before)
    TRACE_AT(0, " added viaSetKey {} fecId: {}", now.viaSetKey, route.extFecVia.begin()->fecId);
}

void SrLfibWriter::lfibRouteDel(const Mpls::RouteKey& key) {
  TRACE_AT(0, "lfibRouteDel routeKey:{}", key);
  ExtFecLfibWriter::lfibRouteDel(key);
}

// For a route to an adjacency the present via set does not matter; other routes are left to the
// base class.
bool SrLfibWriter::shouldCreateNewViaSet(const Mpls::ConsolidatedLfibRoute& route,
                                         const Mpls::LfibViaSet& present) const {
  return route.extFecVias() || ExtFecLfibWriter::shouldCreateNewViaSet(route, present);
}

}  // namespace MplsAgent
