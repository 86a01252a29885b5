#pragma once
#include "platform/kiv/value/Interned.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/zonet/IntfId.h"
#include "platform/zonet/IpGenAddr.h"
#include "platform/zonet/MplsLabelStack.h"

namespace Mpls {

// What a packet carries below the label that a route takes off. `automatic`: IPv4 or IPv6, as its first bits say.
KIV_ENUM(PayloadType, uint8_t, none = 0, mpls = 1, ipv4_ = 2, ipv6_ = 3, automatic = 5)

// A next hop of a label route, as configured or computed, before it is written into an LFIB. The fields that only
// static routes use are interned and fill the padding between the others, so they cost computed routes no memory.
struct Via {
  static constexpr uint8_t kLabelRouteCode = 2;  // `code` of the vias of computed routes, for the hardware agents

  Zonet::IpGenAddr nextHop;
  Zonet::MplsLabelAction labelAction = Zonet::MplsLabelAction::push;
  Kiv::Interned<std::string> nexthopGroupName;  // if set, replaces nextHop and intf
  Zonet::DynamicMplsLabelStack labelStack;
  Zonet::IntfId intf;
  PayloadType payloadType = PayloadType::none;
  uint8_t fibViaFlag = 0;
  uint8_t code = 0;
  bool trackBgpPeer = false;  // usable only while the session with a BGP peer is established
  uint32_t weight = 1;
  Kiv::Interned<Zonet::IpGenAddr> bgpPeer;  // the peer that is tracked; if none is set, that is nextHop
  KIV_FIELDS(Mpls::Via, nextHop, labelAction, nexthopGroupName, labelStack, intf, payloadType, fibViaFlag, code,
             trackBgpPeer, weight, bgpPeer)

  // "10.0.1.2 Ethernet1 swap 200", then weight, group and tracked peer where they are given.
  void print(std::ostream& out) const;
};

// The next hops of a route, in order and each once.
class ViaSet {
 public:
  void viaIs(Via via) { vias_.insert(std::move(via)); }
  const Kiv::SmallSet<Via, 1>& via() const { return vias_; }
  uint32_t vias() const { return vias_.size(); }
  explicit operator bool() const { return !vias_.empty(); }
  bool operator==(const ViaSet&) const = default;

 private:
  Kiv::SmallSet<Via, 1> vias_;
};

std::ostream& operator<<(std::ostream&, const ViaSet&);

}  // namespace Mpls
