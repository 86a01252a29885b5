#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/Enum.h"

namespace L3 {

// Where the FIB publishes its adjacencies: in the tables of each protocol family, or in unified ones beside them.
KIV_ENUM(FecMode, uint8_t, separate, unified = 2)

class Config final : public Kiv::Entity {
  // Readers take it once, at their start.
  KIV_VALUE(FecMode, fecMode)
};

}  // namespace L3
