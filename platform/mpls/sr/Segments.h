#pragma once
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/LabelRange.h"

// The names and small values of segments, for the central database and for shared memory alike.
namespace Mpls::SegmentRouting {

// Names a prefix segment. Algorithm 0 follows the shortest paths, 128 and above are flexible ones.
struct PrefixAlgoKey {
  Zonet::IpGenPrefix prefix;
  uint8_t algorithm = 0;
  KIV_FIELDS(Mpls::SegmentRouting::PrefixAlgoKey, prefix, algorithm)

  static PrefixAlgoKey of(const Zonet::IpGenPrefix& plain) { return {plain}; }
  static PrefixAlgoKey of(const PrefixAlgoKey& key) { return key; }
  static PrefixAlgoKey of(const FwdEqvClass& fec) { return {fec.prefix(), fec.algoId()}; }

  size_t hash() const { return prefix.hash(algorithm); }
};

// The FEC under which the segment's labels are bound. That of algorithm 0 is the one that LDP and BGP use too.
inline FwdEqvClass buildFec(const PrefixAlgoKey& key) {
  return key.algorithm ? FwdEqvClass::prefixAlgoFec(key.prefix, key.algorithm) : FwdEqvClass(key.prefix);
}

// Names an adjacency segment.
struct AdjacencySegmentKey {
  SegmentIdentifier sid;
  bool isIpv6 = false;
  KIV_FIELDS(Mpls::SegmentRouting::AdjacencySegmentKey, sid, isIpv6)

  Zonet::AddressFamily af() const { return isIpv6 ? Zonet::AddressFamily::ipv6 : Zonet::AddressFamily::ipv4; }
};

// Against which failure a repair path shall help: that of the next router, or that of the link to it.
KIV_ENUM(FrrProtectionMode, uint8_t, node, link, none)

// Whether a repair path avoids the links that share a risk (SRLG) with the failed one. `exclude`: if such a path
// exists. `strict`: always; without such a path there is no repair.
KIV_ENUM(ProtectionSrlg, uint8_t, none, exclude, strict)

// The IS-IS levels in which a segment is known.
inline constexpr uint8_t kLevel1 = 1, kLevel2 = 2, kBothLevels = 3;

}  // namespace Mpls::SegmentRouting
