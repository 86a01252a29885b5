#pragma once
#include "platform/kiv/value/Fields.h"

namespace Routing {

// Names the vias that a next-hop resolver has found for an address. The default names none.
struct ResolverId {
  uint64_t value = 0;
  KIV_FIELDS(Routing::ResolverId, value)
};

}  // namespace Routing
