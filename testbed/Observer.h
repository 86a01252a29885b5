#pragma once
#include "platform/kiv/StateMachine.h"

namespace Testbed {

// A machine whose watches a test makes from outside: to see each change as it happens, or to change something else in
// the midst of it.
//
//   const auto observer = Kiv::machine<Observer>();
//   observer->watch<LfibStatus::lfibRouteAttr>(lfib, [&](const RouteKey&) { ++changes; });
struct Observer final : Kiv::StateMachine {
  using StateMachine::watch;
  void handleInitialized() override {}
};

// The same for one attribute, whichever of its keys changes.
template <class... Path>
Kiv::Ptr<Observer> onChange(const auto& entity, auto react) {
  auto observer = Kiv::machine<Observer>();
  observer->watch<Path...>(entity, [react](const auto&...) { react(); });
  return observer;
}

}  // namespace Testbed
