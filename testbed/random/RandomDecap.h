#pragma once
#include "platform/routing/RoutingConfig.h"
#include "testbed/Hardware.h"
#include "testbed/Vrfs.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// The VRFs and their labels, and the hardware's reports.
class RandomDecap : Dice {
 public:
  static constexpr const char* kVrfs[] = {"red", "blue"};

  RandomDecap(const Router& router, std::mt19937& numbers);

  void changeVrfs();
  // It reports in part, and takes reports back.
  void changeHardware();

  const Vrfs vrfs;
  const Hardware hardware;
  const Ptr<Routing::ConfigGen> routing[2];  // of IPv4 and of IPv6

  // Those of the operator and the hardware; those that protocols hand out.
  std::vector<Zonet::MplsLabel> labels, dynamicLabels{100, 101, 102};
};

}  // namespace Testbed
