#pragma once
#include "platform/kiv/Entity.h"

namespace KivRinglog {

// What stands for the traces of an agent among the host's entities. It has no settings: see Trace::textLevelsAre().
class RlDebugControl : public Kiv::Entity {};

}  // namespace KivRinglog
