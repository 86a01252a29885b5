#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/cspf/TopologyExport.h"
#include "platform/routing/RouteType.h"

namespace MplsAgent::TiLfa {

// The topology in which an IGP has found a route; none for a route of any other type.
Cspf::TopoId getTopoId(Routing::Fib::RouteType routeType, uint32_t instance, uint32_t topoWord);
// That of an adjacency of IS-IS; none without a level. Level 3 is both, and counts as the first.
Cspf::TopoId getAdjacencyTopoId(uint8_t level, uint32_t instance);

// Which interfaces are being checked for microloops, for each topology of one IGP and address family.
class MvConfigMemtabTable final : public Kiv::Entity {
  KIV_MAP(Cspf::TopoId, Ptr<const Cspf::MicroloopValidationConfig>, mvConfig)
};

}  // namespace MplsAgent::TiLfa
