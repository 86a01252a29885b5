#pragma once
#include "platform/kiv/Entity.h"

// Configuration of static label routes and VRF labels. Nothing of it is read yet.

namespace Mpls {

class RouteConfigInput final : public Kiv::Entity {};
class VrfLabelConfigInput final : public Kiv::Entity {};
class VrfQosMapConfig final : public Kiv::Entity {};
class VrfQosMapHwStatus final : public Kiv::Entity {};

}  // namespace Mpls
