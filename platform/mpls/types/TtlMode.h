#pragma once
#include "platform/kiv/value/Enum.h"

namespace Mpls {

// Whether the inner TTL or DSCP goes its own way in a label path (pipe), or follows the label's (uniform).
KIV_ENUM(TtlMode, uint8_t, none, uniform, pipe)

}  // namespace Mpls
