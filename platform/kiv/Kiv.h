#pragma once
// Entities and the machines that react to them.
//
// The law of changes
// - Within one change, observers are called in the order in which they came; a change made inside a notice is told to
//   all its observers before the outer one goes on. So a handler reads the present state and never trusts the order of
//   news. A machine that replaces another joins at the end of the order.
// - Every observer is told once of a replaced or removed value, in the notice of that change. The current value is read
//   from the entity.
// - A reaction writes only downstream of what it watches.
// - A machine that joins two inputs, such as a FEC's labels and its next hops, derives what a change concerns from both
//   as they stand. It also checks what it has already written for them: both inputs may have lost their part before the
//   machine is told of either loss.
// - Any change may be made during any walk and any notice, the end of the walked collection or of the machine included.
// - A write that changes nothing publishes nothing.
//
// A machine's constructor takes its inputs and outputs and says what it watches; handleInitialized() brings the outputs
// in line with what is there already:
//
//   ViaSm(Ptr<const Routes> routes, Ptr<Table> output) : routes_(routes), output_(output) {
//     watch<Routes::routeAttr, Route::viaAttr>(routes_, [this](const RouteKey& r, const Via& v) { handleVia(r, v); });
//   }
//   void handleInitialized() override {
//     for (auto& route : routes_->route())
//       for (auto& via : route.via()) handleVia(route.key(), via);
//   }
#include "platform/kiv/Attributes.h"
#include "platform/kiv/Rerun.h"
#include "platform/kiv/Slot.h"
#include "platform/kiv/StateMachine.h"
