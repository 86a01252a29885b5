#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/zonet/IpGenAddr.h"

namespace Routing {

// Addresses that may lead elsewhere than before. A monitor adds them, one reader takes them out.
class NexthopBacklog final : public Kiv::Entity {
  KIV_SET(Zonet::IpGenAddr, backlog)
};

}  // namespace Routing
