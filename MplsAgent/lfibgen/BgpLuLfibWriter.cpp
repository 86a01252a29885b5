/*
 * Creates the shared lookup vias and via sets in the constructor and later answers LfibWriter's
 * calls about them: which reserved key a route or via gets, and whether a key is a reserved one.
 * An empty key as the answer means that no shared entry applies. Both arrays are indexed through
 * placeOf(), so a family's via and via set have the same place.
 */
#include "MplsAgent/lfibgen/BgpLuLfibWriter.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::LfibViaKey;
using Mpls::LfibViaSetKey;
using Mpls::LfibViaType;
using Mpls::PayloadType;

TRACE_MODULE("BgpLuLfibWriter");

static size_t placeOf(PayloadType payloadType) {
  LUMO_ASSERT(payloadType == Mpls::PayloadType::ipv4_ || payloadType == Mpls::PayloadType::ipv6_);
  return payloadType == PayloadType::ipv4_ ? 0 : 1;
}

BgpLuLfibWriter::BgpLuLfibWriter(Ptr<Mpls::LfibStatus> lfib, Mpls::LFib::Source source) : LfibWriter(std::move(lfib)) {
  TRACE_HANDLER();
  const auto allocator = indexAllocator(source);
  for (const PayloadType payloadType : {PayloadType::ipv4_, PayloadType::ipv6_}) {
    const LfibViaKey via = reservedVk_[placeOf(payloadType)] = allocator->getViaKey(LfibViaType::reservedIpLookup);
    // The parameter `lfib` hides the method of that name and has been moved from, hence `this->`.
    // The via is written before the via set that lists it.
    this->lfib()->ipLookupViaIs({via, L3::DEFAULT_NS, payloadType});
    TRACE_DECISION("reserved via {} for payload {}", via, payloadType);

    Mpls::LfibViaSet viaSet(allocator->getViaSetKey(Mpls::LfibViaSetType::unicast));
    viaSet.viaKeyIs(0, via);
    reservedVsk_[placeOf(payloadType)] = viaSet.key();
    this->lfib()->viaSetIs(viaSet);
    TRACE_DECISION("reserved via set {} for payload {}", viaSet.key(), payloadType);
  }
}

LfibViaSetKey BgpLuLfibWriter::maybeGetReservedViaSetKey(const Mpls::ConsolidatedLfibRoute& route, bool backup) {
  TRACE_HANDLER(" routeKey: {} source: {} fec: {} backup: {}", route.routeKey, route.source, route.fec, backup);
  if (backup && !route.backupIpLookupVias()) {
    TRACE_DECISION("Empty backupIpLookupVia collection");
    return {};
  }
  // The shared set fits only a route that has lookup vias and nothing else. A route with MPLS vias
  // and a backup lookup via gets an empty key here for backup = false, and the shared set for
  // backup = true.
  if (!backup && (!route.ipLookupVias() || route.mplsVias())) return {};
  const bool ipv4 = route.fec.prefix().af() == Zonet::AddressFamily::ipv4;
  return reservedVsk_[placeOf(ipv4 ? PayloadType::ipv4_ : PayloadType::ipv6_)];
}

LfibViaKey BgpLuLfibWriter::maybeGetReservedIpLookupViaKey(const Mpls::LfibIpLookupVia& via) {
  // The type is tested first, since an ordinary lookup via may have the payload type automatic,
  // for which placeOf() has no place.
  return via.viaKey.viaType == LfibViaType::reservedIpLookup ? reservedVk_[placeOf(via.payloadType)] : LfibViaKey();
}

bool BgpLuLfibWriter::isReservedViaSetKey(const LfibViaSetKey& key) const {
  // An empty key must be turned away first: after reservedViaSetKeyDelAll() both places hold empty
  // keys, which it would match.
  return key && (key == reservedVsk_[0] || key == reservedVsk_[1]);
}

bool BgpLuLfibWriter::isReservedViaKey(const LfibViaKey& key) const {
  return key && (key == reservedVk_[0] || key == reservedVk_[1]);
}

}  // namespace MplsAgent
