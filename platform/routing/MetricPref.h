#pragma once
#include "platform/kiv/value/Fields.h"

namespace Routing {

using RouteMetric = uint32_t;
using RoutePreference = uint8_t;

// How good a route is, and how far its protocol is trusted. Lower is better.
struct MetricPref {
  RouteMetric metric = 0;
  RoutePreference preference = 1;
  KIV_FIELDS(Routing::MetricPref, metric, preference)
};

}  // namespace Routing
