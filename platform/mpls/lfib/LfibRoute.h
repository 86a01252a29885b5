#pragma once
#include "platform/mpls/lfib/LfibKeys.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/RouteKey.h"

namespace Mpls {

// What happens to packets that come with a label: they go along the vias of a set.
struct LfibRoute {
  RouteKey routeKey;
  LfibViaSetKey viaSetKey;
  LFib::Source source = LFib::Source::none;
  FwdEqvClass fec;
  RouteMetric metric = 0;
  bool ucmp = false;  // the vias share the packets by their weights
  Routing::Fib::RouteVersionId versionId = 0;
  KIV_FIELDS(Mpls::LfibRoute, routeKey, viaSetKey, source, fec, metric, ucmp, versionId)

  const RouteKey& key() const { return routeKey; }
};

}  // namespace Mpls
