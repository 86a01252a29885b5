#pragma once
#include "platform/kiv/value/Enum.h"

namespace Mpls {

// Whether the TTL or DSCP below a label follows the label's (uniform) or keeps its own (pipe). `none`: not configured.
KIV_ENUM(TtlMode, uint8_t, none, uniform, pipe)

}  // namespace Mpls
