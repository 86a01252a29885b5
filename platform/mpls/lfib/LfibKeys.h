#pragma once
#include "platform/kiv/value/Fields.h"
#include "platform/mpls/types/Source.h"

namespace Mpls {

// What a via does with a packet, and so in which table of the LFIB it lies. Types above the list have no table.
KIV_ENUM(LfibViaType, uint8_t,  //
         none, mpls, pw, ipLookup, vlan, evpnVlanAware, evpnEthernetSegmentFilter, evpnVlanFlood, evpnVlanAwareFlood,
         mpls9, extFec, reservedIpLookup, multicastIpLookup, pw13, pw14, pw15)

KIV_ENUM(LfibViaSetType, uint8_t, unicast, multicast)

// Each source numbers its own vias and via sets. The keys contain the source, so those of two sources are never equal.
// Both keys take 8 bytes, and neighbouring numbers get neighbouring places in hashed tables. The defaults name none.

struct LfibViaKey {
  LFib::Source source = LFib::Source::none;
  LfibViaType viaType = LfibViaType::none;
  uint32_t index = 0;
  KIV_FIELDS(Mpls::LfibViaKey, source, viaType, index)

  size_t hash() const {
    return index + (static_cast<uint32_t>(source) << 8 | static_cast<uint32_t>(viaType)) * 0x9e3779b1u;
  }
  // "ldp mpls 7"
  void print(std::ostream& out) const;
};

struct LfibViaSetKey {
  uint32_t id = 0;
  LFib::Source source = LFib::Source::none;
  LfibViaSetType viaSetType = LfibViaSetType::unicast;
  KIV_FIELDS(Mpls::LfibViaSetKey, id, source, viaSetType)

  bool isMulticast() const { return viaSetType == LfibViaSetType::multicast; }
  size_t hash() const {
    return id + (static_cast<uint32_t>(source) << 8 | static_cast<uint32_t>(viaSetType)) * 0x9e3779b1u;
  }
  // "ldp 7", "mldp multicast 7"
  void print(std::ostream& out) const;
};

}  // namespace Mpls
