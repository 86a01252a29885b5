#pragma once
#include "platform/kiv/Entity.h"

// The QoS maps of VRF labels. Nothing of them is read.

namespace Mpls {

class VrfQosMapConfig final : public Kiv::Entity {};
class VrfQosMapHwStatus final : public Kiv::Entity {};

}  // namespace Mpls
