#pragma once
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/lfib/LfibRoute.h"
#include "platform/mpls/lfib/LfibVias.h"

namespace Mpls {

// A label route together with all its vias, as its maker knows it. The writer spreads it over the tables of an LFIB.
//
//   ConsolidatedLfibRoute route{RouteKey::fromLabel(100), LFib::Source::ldp, fec, 1};
//   route.mplsViaIs({.labelStack = {200}, .intf = intf, .nextHop = hop, .labelAction = MplsLabelAction::swap});
//   writer->lfibRouteIs(route);
//
// The vias have no keys yet; only an IP-lookup via may say its type, `ipLookup` or `reservedIpLookup`, the rest of its
// key being empty. Equal vias count once, and their order of arrival means nothing.
struct ConsolidatedLfibRoute {
  template <class Via>
  using Vias = Kiv::SmallSet<Via, 1>;

  RouteKey routeKey;
  LFib::Source source = LFib::Source::none;
  FwdEqvClass fec;
  RouteMetric metric = 0;
  bool ucmp = false;  // the vias share the packets by their weights
  LfibViaSetType viaSetType = LfibViaSetType::unicast;
  Routing::Fib::RouteVersionId versionId = 0;
  Vias<LfibMplsVia> mplsVia;
  Vias<LfibIpLookupVia> ipLookupVia;
  Vias<LfibExtFecVia> extFecVia;
  Vias<LfibMulticastIpLookupVia> multicastIpLookupVia;
  Vias<LfibIpLookupVia> backupIpLookupVia;  // takes over when none of the other vias works

  void mplsViaIs(LfibMplsVia via) { mplsVia.insert(std::move(via)); }
  void ipLookupViaIs(LfibIpLookupVia via) { ipLookupVia.insert(std::move(via)); }
  void extFecViaIs(LfibExtFecVia via) { extFecVia.insert(via); }
  void multicastIpLookupViaIs(LfibMulticastIpLookupVia via) { multicastIpLookupVia.insert(via); }
  void backupIpLookupViaIs(LfibIpLookupVia via) { backupIpLookupVia.insert(std::move(via)); }

  uint32_t mplsVias() const { return mplsVia.size(); }
  uint32_t ipLookupVias() const { return ipLookupVia.size(); }
  uint32_t extFecVias() const { return extFecVia.size(); }
  uint32_t multicastIpLookupVias() const { return multicastIpLookupVia.size(); }
  uint32_t backupIpLookupVias() const { return backupIpLookupVia.size(); }
};

}  // namespace Mpls
