/*
 * Works out where the packets of one FEC go and what its label routes look like.
 * computeViaSetForFec() joins the FEC's vias with the labels that the routers behind them have
 * sent. computeOptimizedLfibLabelAction() tells whether the resulting set comes down to one
 * action, which a route that points to the FIB adjacency needs; otherwise the route has to list
 * its vias. Nothing is kept between calls: results are returned by value, and publishing them is
 * left to the caller.
 */
#include "MplsAgent/lfibgen/FecRoutes.h"

#include <algorithm>

#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"
#include "platform/tunnel/TunnelId.h"
#include "platform/zonet/BoundedMplsLabelStack.h"

namespace MplsAgent {
using Mpls::ConsolidatedLfibRoute;
using Mpls::RouteKey;
using Mpls::LFib::Source;
using Zonet::MplsLabel;
using Zonet::MplsLabelAction;

TRACE_MODULE("LfibGenSm");

// A type of tunnels that another agent makes. IPv6 packets enter an IPv4 tunnel of this type with an IPv6 explicit null
// where they would otherwise have no label left.
static constexpr Tunnel::TunnelTable::TunnelType kExplicitNullTunnel{16};

static bool needsExplicitNull(Source source, const Mpls::FwdEqvClass& fec, Zonet::IntfId intf) {
  // FECs of another type, such as a prefix with an algorithm, are turned away before their prefix
  // is read.
  if (!lfibGenTraits(source).explicitNull || fec.fecType() != Mpls::FecType::prefix ||
      fec.prefix().af() != Zonet::AddressFamily::ipv6)
    return false;
  const Tunnel::TunnelTable::TunnelId tunnel{Zonet::DynamicTunnelIntfId::tunnelId(intf)};
  return tunnel.tunnelType() == kExplicitNullTunnel && !tunnel.isIpv6();
}

// An empty stack fails as well, so what passes has a top label to read.
static bool fitsAPacket(const Mpls::MplsDynamicLabelStack& stack) {
  return !stack.empty() && stack.size() <= Zonet::BoundedMplsLabelStack::kMaxLabels &&
         std::all_of(stack.begin(), stack.end(), [](MplsLabel label) { return label.isOnWire(); });
}

// Adds a via for each label stack that `peer` has sent for the FEC. False when there is none that can be used.
static bool populateViaSetForPeer(Source source, const Mpls::LabelBindingTable* peer, const Mpls::FwdEqvClass& fec,
                                  const Mpls::FibVia& fibVia, FecVias& vias) {
  if (!peer) {
    TRACE_DECISION("      no binding table");
    return false;
  }
  const auto binding = peer->binding(fec);
  if (!binding) {
    TRACE_DECISION("      no binding for FEC");
    return false;
  }
  // Reached only with a binding, so a filtered FEC without one is not counted. With two vias whose
  // routers both filter the FEC, but only one of which has a binding, filtered is 1 and fibVias 2,
  // and allFiltered() is false.
  if (peer->filteredFec(fec)) {
    TRACE_DECISION("      FEC is filtered");
    ++vias.filtered;
    return false;
  }
  bool takesLabel = false;
  // Taken by value, since the top label may be changed below for this via, and the binding must
  // keep its own.
  for (Mpls::MplsDynamicLabelStack stack : binding->mplsLs()) {
    if (!fitsAPacket(stack)) {
      TRACE_AT(1, "Leaving out {} of {}: no packet can carry the {} labels of {}", fibVia, fec, stack.size(),
               peer->routerId());
      continue;
    }
    // One usable stack is enough: if a router has sent two and one does not fit, the FEC gets one
    // via here and still counts as complete.
    takesLabel = true;
    // Implicit null asks for the label to be taken off. Where the tunnel needs a label, the top
    // becomes the IPv6 explicit null and the via a swap.
    bool pops = stack.top() == MplsLabel::implicitNull;
    if (pops && needsExplicitNull(source, fec, fibVia.intf)) {
      stack.topIs(MplsLabel::ipv6ExplicitNull);
      pops = false;
    }
    vias.viaSet.viaIs({.nextHop = fibVia.nextHop,
                       .labelAction = pops ? MplsLabelAction::pop : MplsLabelAction::swap,
                       .labelStack = stack,
                       .intf = fibVia.intf,
                       .payloadType = Mpls::PayloadType::automatic,
                       .fibViaFlag = fibVia.flag,
                       .code = Mpls::Via::kLabelRouteCode,
                       .weight = fibVia.weight});
  }
  return takesLabel;
}

void FecVias::add(Source source, const Mpls::FwdEqvClass& fec, const Mpls::FibVia& via, const Mpls::RouterId& router,
                  const Ptr<Mpls::LabelBindingTableColl>& peers) {
  TRACE_DECISION("   via: {} intf {}      downstream LSR: {}", via.nextHop, via.intf.shortName(), router);
  // Counted before the router is looked at, so a via whose router is unknown keeps allFiltered()
  // false.
  ++fibVias;
  const auto peer = peers && router ? peers->bindingTable(router) : nullptr;
  // `complete` is only ever cleared. Vias already in viaSet stay there, so an incomplete result
  // may still hold usable vias.
  if (!router || !populateViaSetForPeer(source, peer.get(), fec, via, *this)) complete = false;
}

FecVias computeViaSetForFec(Source source, const FecConfig& fecConfig, const Ptr<Mpls::LabelBindingTableColl>& peers) {
  FecVias result;
  for (const Mpls::FibVia& via : fecConfig.via())
    result.add(source, fecConfig.fwdEqvClass(), via, fecConfig.viaRouterIdMapping(via), peers);
  return result;
}

MplsLabelAction computeOptimizedLfibLabelAction(const Mpls::ViaSet& viaSet, MplsLabel inLabel) {
  // For incoming label 100, two vias that swap to 100 give forward, swaps to 100 and 200 give
  // none, and a pop beside a swap gives none. An empty set leaves both flags true and gives pop,
  // so callers that care must test for it.
  bool allViasPop = true, allViasForward = true;
  for (const Mpls::Via& via : viaSet.via()) {
    allViasPop = allViasPop && via.labelAction == MplsLabelAction::pop;
    allViasForward = allViasForward && via.labelAction == MplsLabelAction::swap && via.labelStack.top() == inLabel;
  }
  TRACE_DECISION("  allViasPop: {} allViasForward: {}", allViasPop, allViasForward);
  return allViasPop ? MplsLabelAction::pop : allViasForward ? MplsLabelAction::forward : MplsLabelAction::none;
}

Mpls::ViaSet computeOptimizedTunnelVia(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool convertFecId) {
  using Memtab::Fib::FecId;
  Mpls::ViaSet result;
  const Mpls::Via& first = *viaSet.via().begin();
  const FecId adjacency = convertFecId ? FecId::convertFecIdForUseByTunnel(fecConfig.adjFecId()) : fecConfig.adjFecId();
  // The first via's own label stands in for the incoming one, so the test becomes whether all vias
  // put on the same label. Swaps to 300 and 300 give forward, and one via with 300 is enough; 300
  // and 400 give none, and the result stays empty.
  if (adjacency.isValid() && computeOptimizedLfibLabelAction(viaSet, first.labelStack.top()) != MplsLabelAction::none) {
    TRACE_DECISION("computing optimized tunnel");
    result.viaIs({.labelAction = first.labelAction,
                  .labelStack = first.labelStack,
                  .intf = FecId::fecIdToHierarchicalIntfId(adjacency)});
  }
  return result;
}

// BgpLuLfibWriter reserves one such via for each address family, so for BGP the via names the family.
static Mpls::LfibIpLookupVia ipLookupVia(Source source, const Mpls::FwdEqvClass& fec) {
  if (lfibGenTraits(source).writer != LfibGenTraits::Writer::bgpLu)
    return {{.viaType = Mpls::LfibViaType::ipLookup}, L3::DEFAULT_NS, Mpls::PayloadType::automatic};
  const bool ipv4 = fec.prefix().af() == Zonet::AddressFamily::ipv4;
  // The key has only a type here. BgpLuLfibWriter puts the reserved key in its place and picks it
  // by the payload type, which therefore can't be automatic.
  return {{.viaType = Mpls::LfibViaType::reservedIpLookup},
          L3::DEFAULT_NS,
          ipv4 ? Mpls::PayloadType::ipv4_ : Mpls::PayloadType::ipv6_};
}

ConsolidatedLfibRoute computeUnOptimizedLfibRoute(Source source, const FecConfig& fecConfig, MplsLabel inLabel,
                                                  const Mpls::ViaSet& viaSet, bool ucmp) {
  const Mpls::FwdEqvClass& fec = fecConfig.fwdEqvClass();
  TRACE_HANDLER(", routeKey={}, fec={}", inLabel, fec);
  ConsolidatedLfibRoute route{RouteKey::fromLabel(inLabel), source, fec, 1, ucmp};
  for (const Mpls::Via& via : viaSet.via()) route.mplsViaIs(Mpls::LfibMplsVia::of(via));
  // Goes in as a backup via, apart from the MPLS vias, so the route still counts as one with MPLS
  // vias only when its primary via set is chosen.
  if (fecConfig.backupPopAndLookupRoute()) route.backupIpLookupViaIs(ipLookupVia(source, fec));
  return route;
}

ConsolidatedLfibRoute computeOptimizedLfibRoute(Source source, const FecConfig& fecConfig, MplsLabel inLabel,
                                                MplsLabelAction action) {
  const Mpls::FwdEqvClass& fec = fecConfig.fwdEqvClass();
  TRACE_HANDLER(", routeKey={} fec={}", inLabel, fec);
  ConsolidatedLfibRoute route{RouteKey::fromLabel(inLabel), source, fec, 1};
  const FecConfig::RepairTunnel& tunnel = fecConfig.repairTunnel();
  // A repair tunnel takes the place of the adjacency. The label action is the same for both.
  route.extFecViaIs(
      {.fecId = tunnel ? Memtab::Fib::FecId::tunnelIdToFecId(tunnel->tunnelId().value) : fecConfig.adjFecId(),
       .labelAction = action});
  return route;
}

ConsolidatedLfibRoute computePopAndLookupRoute(Source source, const Mpls::FwdEqvClass& fec, MplsLabel inLabel) {
  ConsolidatedLfibRoute route{RouteKey::fromLabel(inLabel), source, fec, 0};
  // A primary lookup via and no MPLS via: for BGP this is the form that gets the shared via set.
  route.ipLookupViaIs(ipLookupVia(source, fec));
  return route;
}

}  // namespace MplsAgent
