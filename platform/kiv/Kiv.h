#pragma once
// Entities and the machines that react to them.
//
// The law of changes
// - Within one change, observers are called in the order in which they came; a change made inside a notice is told to
//   everybody before the outer one goes on. So a handler reads the present state and never trusts the order of news. A
//   machine that replaces another joins at the end of the order.
// - A replaced or removed value is told once to every observer, inside the notice; the current one is read from the
//   entity.
// - A reaction writes only downstream of what it watches.
// - A machine that joins two inputs derives one link again from both as they stand, and also looks again at the links
//   that it has recorded: both reasons of a link can go before it hears of either.
// - Any change may be made during any walk and any notice, the end of the walked collection or of the machine included.
// - Equal means silence: an equal write publishes nothing.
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
