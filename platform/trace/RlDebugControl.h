#pragma once
#include "platform/kiv/Entity.h"

namespace KivRinglog {

// The base of the entity through which a host could control an agent's traces. It has no settings:
// Trace::textLevelsAre() switches the levels.
class RlDebugControl : public Kiv::Entity {};

}  // namespace KivRinglog
