#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"

namespace L3 {

// Under which paths the FIB publishes its adjacency tables: those that end in "/status" or in "/unifiedStatus". Each
// mode may have one table, or one for each address family (platform/fib/ForwardingStatus.h).
KIV_ENUM(FecMode, uint8_t, separate, unified = 2)

class Config final : public Kiv::Entity {
  // Agents read the mode only once, at their start.
  KIV_VALUE(FecMode, fecMode)
};

}  // namespace L3
