#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"

namespace L3 {

// Whether one agent runs all routing protocols, or each has its own.
KIV_ENUM(ProtocolAgentModel, uint8_t, none, singleAgent, multiAgent)

// "l3/status/protocolAgentModelStatus"
class ProtocolAgentModelStatus final : public Kiv::Entity {
  KIV_VALUE(ProtocolAgentModel, model)
};

}  // namespace L3
