#pragma once
#include "platform/kiv/Attributes.h"

namespace SrTePolicy {

// What traffic engineering by segment routing says of itself.
class Status final : public Kiv::Entity {
  KIV_VALUE(bool, enabled)
};

}  // namespace SrTePolicy
