#pragma once
#include "platform/kiv/Attributes.h"

// The routing configuration of each address family.

namespace Routing {

class ConfigGen : public Kiv::Entity {
  // The device forwards packets of this family.
  KIV_VALUE(bool, routing)
};

class Config final : public ConfigGen {};

}  // namespace Routing

namespace Routing6 {

class Config final : public Routing::ConfigGen {};

}  // namespace Routing6
