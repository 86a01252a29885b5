#pragma once
#include "platform/fib/FibVia.h"
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/routing/MetricPref.h"

namespace MplsAgent {

// The way to a FEC, as one next-hop resolver gives it: vias and metric. The default value stands for a FEC to which the
// resolver knows no way.
struct FecConfigNexthopStatus {
  using Vias = Kiv::SmallSet<Mpls::FibVia, 1>;

  Vias viaAllIntf;  // on any interface, whether MPLS is on there or not
  Routing::MetricPref metricPref;

  bool operator==(const FecConfigNexthopStatus&) const = default;
};

// What one resolver says of the FECs of a label source. A FEC to which it knows no way has no entry.
class FecConfigNexthopStatusMap final : public Kiv::Entity {
  KIV_MAP(Mpls::FwdEqvClass, FecConfigNexthopStatus, fecConfig)
};

}  // namespace MplsAgent
