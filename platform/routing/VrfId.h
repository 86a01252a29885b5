#pragma once
#include "platform/kiv/value/Fields.h"

namespace Vrf::VrfIdMap {

// The number of a VRF. The default names none.
struct VrfId {
  uint32_t value = 0xffffff;
  KIV_FIELDS(Vrf::VrfIdMap::VrfId, value)
};

}  // namespace Vrf::VrfIdMap
