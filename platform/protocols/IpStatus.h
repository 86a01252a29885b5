#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/zonet/IntfId.h"

// Which interfaces route IPv4 packets, and which route IPv6 packets. An interface without an entry routes none.
namespace Ip {

class IpIntfStatus final : public Kiv::Entity {
 public:
  explicit IpIntfStatus(Zonet::IntfId intf) : intfId_(intf) {}

  KIV_KEY(Zonet::IntfId, intfId)
  // The data plane routes packets over the interface.
  KIV_VALUE(bool, dpRoutingEnabled)
};

// "ip/status"
class Status final : public Kiv::Entity {
  KIV_ENTRIES(IpIntfStatus, ipIntfStatus)
};

}  // namespace Ip

namespace Ip6 {

using IntfStatus = Ip::IpIntfStatus;

// "ip6/status"
class Status final : public Kiv::Entity {
  KIV_ENTRIES(IntfStatus, intf)
};

}  // namespace Ip6
