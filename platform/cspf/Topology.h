#pragma once
#include "platform/mpls/types/RouterId.h"
#include "platform/routing/IsisSystemId.h"
#include "platform/zonet/IpGenPrefix.h"

// How the CSPF service names the topologies of the IGPs, and the routers, prefixes and links in them.
namespace Cspf {

KIV_ENUM(IgpSource, uint32_t, isis = 0, ospf = 1, none = 3)

struct TopoId {
  IgpSource igpSource = IgpSource::none;
  uint32_t instance = 0;
  uint32_t level = 0;  // IS-IS: 1 or 2; OSPF: topoWord of the IGP's routes
  KIV_FIELDS(Cspf::TopoId, igpSource, instance, level)

  // "(isis, 9, 2)"
  void print(std::ostream& out) const;
};

KIV_ENUM(VertexType, uint8_t, none = 0, prefix = 1, isisSystemId = 5, ospfRouterId = 6)

// A router or a prefix. The default is none.
struct VertexIdentifierBase {
  VertexType type = VertexType::none;
  Routing::Isis::SystemId systemId;  // of an IS-IS router
  Zonet::IpGenPrefix prefix;         // the prefix, or the id of an OSPF router as a host prefix
  KIV_FIELDS(Cspf::VertexIdentifierBase, type, systemId, prefix)

  static VertexIdentifierBase of(const Zonet::IpGenPrefix& p) { return {.type = VertexType::prefix, .prefix = p}; }
  static VertexIdentifierBase of(const Routing::Isis::SystemId& id) { return {VertexType::isisSystemId, id}; }
  static VertexIdentifierBase ofOspfRouter(const Zonet::IpGenAddr& id) {
    return {.type = VertexType::ospfRouterId, .prefix = Zonet::IpGenPrefix(id)};
  }
  // The router as a topology of that IGP knows it.
  static VertexIdentifierBase of(IgpSource igp, const Mpls::RouterId& router);

  // The id of an OSPF router.
  const Zonet::IpGenAddr& ipGenAddr() const { return prefix.ipGenAddr(); }
  // The system id, the router id or the prefix.
  void print(std::ostream& out) const;
};
using Destination = VertexIdentifierBase;
using NodeId = VertexIdentifierBase;
using IgpRouterId = VertexIdentifierBase;

// One direction of a link. A link over a LAN has two legs, to the LAN's pseudonode and on to the neighbour, which is
// then lastRouterId and not routerId.
struct LinkKey {
  static constexpr uint32_t kPointToPoint = 1, kLan = 2;

  IgpRouterId source;
  uint32_t linkType = 0;
  IgpRouterId routerId;
  uint32_t linkId = 0;
  IgpRouterId secondRouterId;
  uint32_t secondLinkId = 0;
  IgpRouterId lastRouterId;
  KIV_FIELDS(Cspf::LinkKey, source, linkType, routerId, linkId, secondRouterId, secondLinkId, lastRouterId)
};

inline const IgpRouterId& getNbrFromLinkKey(const LinkKey& link) {
  return link.linkType == LinkKey::kLan ? link.lastRouterId : link.routerId;
}
inline uint32_t getLinkIdFromLinkKey(const LinkKey& link) {
  return link.linkType == LinkKey::kLan ? link.secondLinkId : link.linkId;
}

}  // namespace Cspf
