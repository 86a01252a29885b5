#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/zonet/IpGenAddr.h"

namespace Routing {

// Addresses whose vias may have changed. A NexthopMonitorSm adds them, and its client takes them out.
class NexthopBacklog final : public Kiv::Entity {
  KIV_SET(Zonet::IpGenAddr, backlog)
};

}  // namespace Routing
