#pragma once
#include "platform/kiv/value/Enum.h"

namespace Mpls {

namespace LFib {

// Who makes label routes. When several claim a label, the lowest number wins. Other agents know the numbers, so a new
// source goes to the end. An entry of another agent with a number beyond the list is left out.
KIV_ENUM(Source, uint8_t,  //
         none, ribInjection, staticMpls, staticMulticast, vrfLabel, unused5, bgpL2Evpn, bgpL3Vpn, rsvp, rsvpAlternate,
         pseudowire, ldp, mldp,                                                                             //
         isisSrToBgpLu, isisSrV4Prefix, isisSrV4Adjacency, isisSrV6Prefix, isisSrV6Adjacency, isisSrToLdp,  //
         isisProxySegment, ldpToIsisSr,                                                                     //
         ospfSrV4Prefix, ospfSrV4Adjacency, ospfSrToLdp, ospfProxySegment, ldpToOspfSr,                     //
         bgpLu, bgpLuToLdp, ldpToBgpLu, srTePolicy, srP2mp, bgpLuToIsisSr, bgpLinkState, unused33, debug)

constexpr Source SourceInstance(unsigned number) { return static_cast<Source>(number); }

// How many sources the list has, `none` included.
inline constexpr unsigned kSourceCount = [] {
  unsigned count = 1;
  for (const char* names = kivEnumerators(Source()); *names; ++names) count += *names == ',';
  return count;
}();

}  // namespace LFib

}  // namespace Mpls
