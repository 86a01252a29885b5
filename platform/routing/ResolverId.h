#pragma once
#include "platform/kiv/value/Fields.h"

namespace Routing {

// Names the next hops behind an address that the resolver has answered. The default names none.
struct ResolverId {
  uint64_t value = 0;
  KIV_FIELDS(Routing::ResolverId, value)
};

}  // namespace Routing
