#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/cspf/TopologyExport.h"
#include "platform/routing/RouteType.h"

namespace MplsAgent::TiLfa {

// The topology in which an IGP has found a route; none for a route of any other type.
Cspf::TopoId getTopoId(Routing::Fib::RouteType routeType, uint32_t instance, uint32_t topoWord);
// The topology of an IS-IS adjacency; none without a level. An adjacency of both levels (3) counts for level 1.
Cspf::TopoId getAdjacencyTopoId(uint8_t level, uint32_t instance);

// Which interfaces are being checked for microloops, for each topology of one IGP and address family.
class MvConfigMemtabTable final : public Kiv::Entity {
  KIV_MAP(Cspf::TopoId, Ptr<const Cspf::MicroloopValidationConfig>, mvConfig)
};

}  // namespace MplsAgent::TiLfa
