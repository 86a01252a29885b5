#pragma once
#include "platform/kiv/Entity.h"

namespace Mpls {

// Label routes that the operator adds for debugging, and static multicast routes. Nothing of it is read yet.
class LfibCorestoreStatus final : public Kiv::Entity {};

}  // namespace Mpls
