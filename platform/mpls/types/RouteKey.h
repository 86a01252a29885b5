#pragma once
#include "platform/zonet/MplsLabel.h"

namespace Mpls {

// The key of a label route: the incoming label. The default key has no label, which is not the same as label 0.
struct RouteKey {
  Zonet::MplsLabel label;
  KIV_FIELDS(Mpls::RouteKey, label)

  static RouteKey fromLabel(Zonet::MplsLabel incoming) { return {incoming}; }
  Zonet::MplsLabel topLabel() const { return label; }
  size_t hash() const { return label.hash(); }
  void print(std::ostream& out) const { out << label; }
};

// Of several routes for a key, the lowest metric wins.
using RouteMetric = uint8_t;

}  // namespace Mpls

namespace Routing::Fib {

// A number that the producer of a route gives to each version of it. The LFIB repeats it, so the producer can see which
// version has arrived there. 0: none.
using RouteVersionId = uint16_t;

}  // namespace Routing::Fib
