#pragma once
#include "platform/fib/FecId.h"
#include "platform/mpls/lfib/LfibKeys.h"
#include "platform/mpls/types/TtlMode.h"
#include "platform/mpls/types/Via.h"
#include "platform/routing/VrfName.h"

// The vias of an LFIB, a type for each of its via tables. `content` is passed on unread: only the agent that makes the
// via and the hardware agents understand it.

namespace Mpls {

// Sends the packet to a next hop, with other labels or without the one it came with. If it takes the label off,
// ttlMode, ttlFlag and dscpMode say what becomes of the packet's TTL and DSCP.
struct LfibMplsVia {
  LfibViaKey viaKey;
  Zonet::DynamicMplsLabelStack labelStack;
  uint32_t weight = 1;
  Zonet::IntfId intf;
  Zonet::IpGenAddr nextHop;
  Zonet::MplsLabelAction labelAction = Zonet::MplsLabelAction::none;
  PayloadType payloadType = PayloadType::none;
  uint8_t code = 0;
  TtlMode ttlMode = TtlMode::none;
  bool ttlFlag = false;
  TtlMode dscpMode = TtlMode::none;
  KIV_FIELDS(Mpls::LfibMplsVia, viaKey, labelStack, weight, intf, nextHop, labelAction, payloadType, code, ttlMode,
             ttlFlag, dscpMode)

  // Leaves viaKey empty.
  static LfibMplsVia of(const Via& via) {
    return {.labelStack = via.labelStack,
            .weight = via.weight,
            .intf = via.intf,
            .nextHop = via.nextHop,
            .labelAction = via.labelAction,
            .payloadType = via.payloadType,
            .code = via.code};
  }
  const LfibViaKey& key() const { return viaKey; }
};

struct LfibPwVia {
  LfibViaKey viaKey;
  std::string content;
  KIV_FIELDS(Mpls::LfibPwVia, viaKey, content)
  const LfibViaKey& key() const { return viaKey; }
};

// Takes the label off and looks the packet up in the routes of a VRF.
struct LfibIpLookupVia {
  LfibViaKey viaKey;
  L3::VrfName vrfName;
  PayloadType payloadType = PayloadType::none;
  KIV_FIELDS(Mpls::LfibIpLookupVia, viaKey, vrfName, payloadType)
  const LfibViaKey& key() const { return viaKey; }
};

// Looks the packet up in the multicast routes, as if it had come in on the interface.
struct LfibMulticastIpLookupVia {
  LfibViaKey viaKey;
  Zonet::IntfId intf;
  PayloadType payloadType = PayloadType::none;
  KIV_FIELDS(Mpls::LfibMulticastIpLookupVia, viaKey, intf, payloadType)
  const LfibViaKey& key() const { return viaKey; }
};

struct LfibVlanVia {
  LfibViaKey viaKey;
  uint16_t vlanId = 0;
  uint8_t flags = 0;
  KIV_FIELDS(Mpls::LfibVlanVia, viaKey, vlanId, flags)
  const LfibViaKey& key() const { return viaKey; }
};

// The key of an LfibDot1qTagToVlan in the same LFIB. The default names none.
struct LfibDot1qTagToVlanKey {
  uint32_t value = 0;
  KIV_FIELDS(Mpls::LfibDot1qTagToVlanKey, value)
};

struct LfibEvpnVlanAwareVia {
  LfibViaKey viaKey;
  LfibDot1qTagToVlanKey dot1qTagToVlanKey;
  std::string content;
  KIV_FIELDS(Mpls::LfibEvpnVlanAwareVia, viaKey, dot1qTagToVlanKey, content)
  const LfibViaKey& key() const { return viaKey; }
};

struct LfibEvpnEthernetSegmentFilterVia {
  LfibViaKey viaKey;
  Zonet::IntfId intf;
  KIV_FIELDS(Mpls::LfibEvpnEthernetSegmentFilterVia, viaKey, intf)
  const LfibViaKey& key() const { return viaKey; }
};

struct LfibEvpnVlanFloodVia {
  LfibViaKey viaKey;
  uint16_t vlanId = 0;
  uint8_t flags = 0;
  KIV_FIELDS(Mpls::LfibEvpnVlanFloodVia, viaKey, vlanId, flags)
  const LfibViaKey& key() const { return viaKey; }
};

struct LfibEvpnVlanAwareFloodVia {
  LfibViaKey viaKey;
  LfibDot1qTagToVlanKey dot1qTagToVlanKey;
  std::string content;
  KIV_FIELDS(Mpls::LfibEvpnVlanAwareFloodVia, viaKey, dot1qTagToVlanKey, content)
  const LfibViaKey& key() const { return viaKey; }
};

// Forwards over an adjacency of the FIB.
struct LfibExtFecVia {
  LfibViaKey viaKey;
  Memtab::Fib::FecId fecId;
  Zonet::MplsLabelAction labelAction = Zonet::MplsLabelAction::none;
  PayloadType payloadType = PayloadType::automatic;
  KIV_FIELDS(Mpls::LfibExtFecVia, viaKey, fecId, labelAction, payloadType)
  const LfibViaKey& key() const { return viaKey; }
};

}  // namespace Mpls
