#pragma once
#include "platform/kiv/Entity.h"

// Configuration of VRF labels. Nothing of it is read yet.

namespace Mpls {

class VrfLabelConfigInput final : public Kiv::Entity {};
class VrfQosMapConfig final : public Kiv::Entity {};
class VrfQosMapHwStatus final : public Kiv::Entity {};

}  // namespace Mpls
