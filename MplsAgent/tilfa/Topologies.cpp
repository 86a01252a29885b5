/*
 * Turns what routes and adjacencies say of their origin into topology ids that can be compared: a
 * level 2 IS-IS route and a level 2 adjacency, both of instance 0, give the same id.
 */
#include "MplsAgent/tilfa/Topologies.h"

#include "platform/mpls/sr/Segments.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaTypes");

namespace MplsAgent::TiLfa {

using Cspf::IgpSource;
using Routing::Fib::RouteType;
using namespace Mpls::SegmentRouting;

Cspf::TopoId getTopoId(RouteType routeType, uint32_t instance, uint32_t topoWord) {
  if (routeType == RouteType::isisLevel1) return {IgpSource::isis, instance, kLevel1};
  if (routeType == RouteType::isisLevel2) return {IgpSource::isis, instance, kLevel2};
  // Only OSPF uses topoWord; for IS-IS the route type itself tells the level.
  if (isOspf(routeType)) return {IgpSource::ospf, instance, topoWord};
  TRACE_AT(1, "Invalid router type {}", routeType);
  return {};
}

Cspf::TopoId getAdjacencyTopoId(uint8_t level, uint32_t instance) {
  if (level == kLevel2) return {IgpSource::isis, instance, kLevel2};
  if (level == kLevel1 || level == kBothLevels) return {IgpSource::isis, instance, kLevel1};
  return {};
}

}  // namespace MplsAgent::TiLfa
