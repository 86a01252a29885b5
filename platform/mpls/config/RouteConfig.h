#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/RouteKey.h"
#include "platform/mpls/types/Via.h"

// Static label routes. The command line and each controller publish theirs in an input of their own, and a
// RouteConfigMergerSm makes one configuration of them.
namespace Mpls {

// Names a static route, "rkm" for short. A label may have several routes; the lowest metric that works is used.
struct RouteKeyAndMetric {
  RouteKey routeKey;
  RouteMetric metric = 0;
  KIV_FIELDS(Mpls::RouteKeyAndMetric, routeKey, metric)

  size_t hash() const { return routeKey.hash() + size_t{metric} * 0x9e3779b1u; }
  // "5001 metric 30"
  void print(std::ostream& out) const;
};

class Route final : public Kiv::Entity {
 public:
  explicit Route(RouteKeyAndMetric key) : rkm_(key) {}

  KIV_KEY(RouteKeyAndMetric, rkm)
  KIV_SET(Via, via)
  KIV_VALUE(Routing::Fib::RouteVersionId, versionId)
};

// "routing/mpls/route/input/cli", and the entries of "routing/mpls/route/input/dynamic".
class RouteConfigInput final : public Kiv::Entity {
  KIV_ENTRIES(Route, route)
};

class RouteConfig final : public Kiv::Entity {
 public:
  explicit RouteConfig(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_ENTRIES(Route, route)
  // Set when the routes that all inputs had at the start have been merged.
  KIV_VALUE(bool, ready)
};

}  // namespace Mpls
