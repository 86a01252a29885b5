#pragma once
#include "platform/cspf/Status.h"

// The routers of a result of the CSPF service, by the ids under which segment routing knows them.
namespace MplsAgent::TiLfa {

// The result with this index, valid until the results next change. Null when there is none, and for kNoPqIdx always.
inline const Cspf::Lfa::PqInfo* findPqInfo(const Cspf::Status& status, Cspf::Lfa::PqIdx pqIdx) {
  return pqIdx == Cspf::Lfa::kNoPqIdx ? nullptr : Cspf::Status::pqInfoAttr::read(status, pqIdx);
}

// The empty id for a vertex that is no router. Only the ids of IS-IS carry the instance.
inline Mpls::RouterId getMplsRouterId(const Cspf::IgpRouterId& vertex, uint16_t instance) {
  if (vertex.type == Cspf::VertexType::isisSystemId) return Mpls::RouterId::isis(vertex.systemId, instance);
  if (vertex.type == Cspf::VertexType::ospfRouterId) return Mpls::RouterId::ospf(vertex.ipGenAddr());
  return {};
}

// Whether both ids are of the same router. The instance in an IS-IS id doesn't count.
inline bool compareIgpRouterIdMplsRouterId(const Mpls::RouterId& router, const Cspf::IgpRouterId& vertex) {
  if (router.protocol == Mpls::Protocol::isis) return router.isisSystemId() == vertex.systemId;
  return router.protocol == Mpls::Protocol::ospf && router.ipGenAddr() == vertex.ipGenAddr();
}

// The router at this position of the result's path; the empty id when the path is shorter.
inline Mpls::RouterId routerAt(const Cspf::Lfa::PqInfo& result, uint32_t position) {
  if (position >= result.path.size()) return {};
  return getMplsRouterId(result.path[position], static_cast<uint16_t>(result.topoId.instance));
}
inline Mpls::RouterId pNodeOf(const Cspf::Lfa::PqInfo& result) { return routerAt(result, 0); }
inline Mpls::RouterId qNodeOf(const Cspf::Lfa::PqInfo& result) { return routerAt(result, result.path.size() - 1); }

}  // namespace MplsAgent::TiLfa
