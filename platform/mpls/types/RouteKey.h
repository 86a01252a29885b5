#pragma once
#include "platform/zonet/MplsLabel.h"

namespace Mpls {

// The key of a label route: the incoming label. The default has none and differs from label 0.
class RouteKey {
 public:
  RouteKey() = default;
  static RouteKey fromLabel(Zonet::MplsLabel label) {
    RouteKey key;
    key.label_ = label;
    return key;
  }

  Zonet::MplsLabel topLabel() const { return label_; }
  explicit operator bool() const { return bool(label_); }
  auto operator<=>(const RouteKey&) const = default;
  size_t hash() const { return label_.hash(); }

 private:
  Zonet::MplsLabel label_;
};

inline std::ostream& operator<<(std::ostream& out, RouteKey key) { return out << key.topLabel(); }

// Of several routes for a key, the lowest metric wins.
using RouteMetric = uint8_t;

}  // namespace Mpls
