#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/zonet/IpGenPrefix.h"

// The node segments of one IGP and address family: the prefixes whose labels lead to one certain router.
namespace MplsAgent::TiLfa {

class RouterToNodeSegment final : public Kiv::Entity {
 public:
  explicit RouterToNodeSegment(const Mpls::RouterId& routerId) : routerId_(routerId) {}

  // The router's lowest prefix, which is the one that repairs use. The default IpGenPrefix when it has none.
  Zonet::IpGenPrefix firstPrefix() const {
    Zonet::IpGenPrefix first;
    for (const auto& each : prefix())
      if (!first || each < first) first = each;
    return first;
  }

  KIV_KEY(Mpls::RouterId, routerId)
  KIV_SET(Zonet::IpGenPrefix, prefix)
};

class RouterToNodeSegmentMap final : public Kiv::Entity {
 public:
  explicit RouterToNodeSegmentMap(uint8_t algo) : algo_(algo) {}

  KIV_KEY(uint8_t, algo)
  KIV_ENTRIES(RouterToNodeSegment, prefixMap)
};

class RouterToNodeSegmentMapPerAlgo final : public Kiv::Entity {
 public:
  // Null when the router has no node segment in this algorithm.
  Ptr<const RouterToNodeSegment> nodeSegments(uint8_t algo, const Mpls::RouterId& router) const {
    const auto map = routerToNodeSegmentMap(algo);
    return map ? map->prefixMap(router) : nullptr;
  }

  KIV_ENTRIES(RouterToNodeSegmentMap, routerToNodeSegmentMap)
};

}  // namespace MplsAgent::TiLfa
