/*
 * Turns the identifiers of a topology into text, and makes a vertex from a router's id.
 */
#include "platform/cspf/Topology.h"

#include <ostream>

#include "platform/kiv/value/Text.h"

namespace Cspf {

void TopoId::print(std::ostream& out) const { out << '(' << igpSource << ", " << instance << ", " << level << ')'; }

// Whatever is not IS-IS is taken for OSPF, whose routers are named by an address.
VertexIdentifierBase VertexIdentifierBase::of(IgpSource igp, const Mpls::RouterId& router) {
  return igp == IgpSource::isis ? of(router.isisSystemId()) : ofOspfRouter(router.ipGenAddr());
}

void VertexIdentifierBase::print(std::ostream& out) const {
  switch (type) {
    case VertexType::isisSystemId:
      out << systemId;
      break;
    case VertexType::ospfRouterId:
      out << ipGenAddr();
      break;
    case VertexType::prefix:
      out << prefix;
      break;
    // Types without a case show their name alone.
    default:
      out << type;
  }
}

}  // namespace Cspf
