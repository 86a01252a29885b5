/*
 * Turns the configured next hops and decapsulation entries of a multicast label into one LFIB
 * route. Changes of either input, answers from the resolver and routes left in the LFIB all lead
 * to one queue of labels, from which updateLfib() rebuilds a label's route out of the present
 * inputs. Next hops are requested first, in handleStaticMulticastViaSet(), and their interfaces
 * are looked up only when the route is built. As a rebuild keeps nothing from the one before, the
 * inputs may arrive in any order.
 */
#include "MplsAgent/staticconfig/LfibMulticastStaticConfigSm.h"

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

using Mpls::LfibCorestoreStatus;
using Mpls::RouteKey;
using Zonet::IpGenAddr;
using Zonet::MplsLabel;

TRACE_MODULE("LfibMulticastStaticConfigSm");

constexpr Kiv::Seconds kRouteReviewDelay = 0.1;

// An empty label stack needs its own check, because all_of is true for an empty range. The
// requests for next hops and the building of the route both use this test, so they agree on which
// vias count.
bool canForward(const Mpls::LfibCorestoreMplsVia& via) {
  const auto& labels = via.labelOperation.labelStack;
  return via.nextHop && !labels.empty() && std::ranges::all_of(labels, &MplsLabel::isOnWire);
}

}  // namespace

LfibMulticastStaticConfigSm::LfibMulticastStaticConfigSm(StaticMulticastInputs inputs,
                                                         Ptr<Routing::NexthopVrfConfig> nexthopConfig,
                                                         const Ptr<Routing::NexthopBacklog>& nexthopBacklog,
                                                         Ptr<const Routing::NexthopVrfStatus> nexthopStatus,
                                                         const Ptr<Mpls::LfibStatus>& lfibOut,
                                                         const Ptr<Zok::TaskScheduler>& scheduler)
    : in_(std::move(inputs)),
      nexthopStatus_(std::move(nexthopStatus)),
      lfibWriter_(Mpls::lfibWriterFactory(lfibOut)),
      nexthops_(this, std::move(nexthopConfig), nexthopBacklog, scheduler, "StaticMulticast",
                [this](const Mpls::RouteKeyAndMetric& route) { routeReviewBacklog_.add(route.routeKey.label); }),
      routeReviewBacklog_(this, scheduler, "StaticMulticastRouteReviewTask",
                          std::bind_front(&LfibMulticastStaticConfigSm::updateLfib, this), kRouteReviewDelay),
      walks_(this, scheduler, "StaticMulticast-AllRoutes") {
  in_.adjacencies.forwarding6Status = nullptr;  // multicast doesn't use the IPv6 adjacency table
  watch<LfibCorestoreStatus::mplsViaSetAttr>(in_.lfibIn,
                                             [this](MplsLabel label) { handleStaticMulticastViaSet(label); });
  watch<LfibCorestoreStatus::multicastIpLookupViaSetAttr>(
      in_.lfibDecapIn, [this](MplsLabel label) { handleStaticMulticastIpLookupViaSet(label); });
  watch<Routing::NexthopBacklog::backlogAttr>(nexthopBacklog,
                                              [this](const IpGenAddr& hop) { nexthops_.handleNexthopBacklog(hop); });
}

void LfibMulticastStaticConfigSm::handleInitialized() {
  TRACE_HANDLER();
  // allRoutesSeen() waits for the end of this walk alone, since only labels with MPLS vias request
  // next hops. Called sooner, it would come before some labels have renewed their requests.
  walks_.add(
      in_.lfibIn->mplsViaSet(), [this](const auto& viaSet) { handleStaticMulticastViaSet(viaSet.label); },
      [this] { nexthops_.allRoutesSeen(); });
  walks_.add(in_.lfibDecapIn->multicastIpLookupViaSet(),
             [this](const auto& viaSet) { handleStaticMulticastIpLookupViaSet(viaSet.label); });
  // A label may have a route from an earlier machine but no input any more. The walks above don't
  // meet it, so it is queued from the LFIB itself, and updateLfib() deletes the route.
  walks_.add(lfibWriter_->lfib()->lfibRoute(),
             [this](const Mpls::LfibRoute& left) { routeReviewBacklog_.add(left.routeKey.label); });
}

void LfibMulticastStaticConfigSm::handleStaticMulticastViaSet(MplsLabel label) {
  TRACE_HANDLER(label);
  // Stays empty when the label has no via set or none of its vias can forward. It is handed over
  // even then, so that earlier requests for the label don't outlive their reason.
  NexthopRequests::Nexthops hops;
  if (const auto* viaSet = LfibCorestoreStatus::mplsViaSetAttr::read(*in_.lfibIn, label))
    for (const auto& [hop, via] : viaSet->mplsVia) {
      if (label.isOnWire() && canForward(via))
        hops.insert(via.nextHop);
      else
        TRACE_AT(1, "Leaving out via {} of label {}: no next hop, or no label that a packet can carry", via, label);
    }
  nexthops_.nexthopsAre({RouteKey::fromLabel(label)}, hops);
  // Queued even if the next hops are the same as before, since a via's label stack may have
  // changed.
  routeReviewBacklog_.add(label);
}

void LfibMulticastStaticConfigSm::handleStaticMulticastIpLookupViaSet(MplsLabel label) {
  TRACE_HANDLER(label);
  // A decapsulation entry names its interface directly, so there is no next hop to request.
  routeReviewBacklog_.add(label);
}

void LfibMulticastStaticConfigSm::updateLfib(MplsLabel label) {
  TRACE_HANDLER(label);
  if (!label.isOnWire()) {
    TRACE_AT(1, "Leaving out route {}: no label that a packet can carry", label);
    return;
  }
  Mpls::ConsolidatedLfibRoute route{.routeKey = RouteKey::fromLabel(label),
                                    .source = Mpls::LFib::Source::staticMulticast,
                                    .viaSetType = Mpls::LfibViaSetType::multicast};
  if (const auto* viaSet = LfibCorestoreStatus::mplsViaSetAttr::read(*in_.lfibIn, label))
    for (const auto& [hop, via] : viaSet->mplsVia)
      if (canForward(via)) addMplsVia(route, via);
  if (const auto* viaSet = LfibCorestoreStatus::multicastIpLookupViaSetAttr::read(*in_.lfibDecapIn, label))
    for (const auto& [key, via] : viaSet->multicastIpLookupVia) {
      TRACE_DECISION("Adding MulticastIpLookup Via Psmi: {}", via.intf.shortName());
      route.multicastIpLookupViaIs({.intf = via.intf, .payloadType = via.payloadType});
    }

  // For example, two next hops of which one is resolved, and one VPN, give 1 + 1 = 2 vias, and the
  // route is written. With no next hop resolved and no VPN the sum is 0, and the route is deleted.
  if (route.mplsVias() + route.multicastIpLookupVias() > 0) {
    TRACE_DECISION("Adding routekey {} with mplsVias: {}, multicastIpLookupVia: {}", label, route.mplsVias(),
                   route.multicastIpLookupVias());
    lfibWriter_->lfibRouteIs(route);
  } else {
    TRACE_DECISION("Deleting routekey {}", label);
    lfibWriter_->lfibRouteDel(route.routeKey);
  }
}

void LfibMulticastStaticConfigSm::addMplsVia(Mpls::ConsolidatedLfibRoute& route,
                                             const Mpls::LfibCorestoreMplsVia& via) const {
  TRACE_DECISION("Adding Mpls Via next hop: {}, swap-label: {}", via.nextHop, via.labelOperation.labelStack);
  const Zonet::IntfId intf = getNexthopIntf(via.nextHop);
  // Only this via is left out; the others still make a route. The callback given to nexthops_
  // queues the label again later.
  if (!intf) {
    TRACE_DECISION("nexthop {} unresolved", via.nextHop);
    return;
  }
  TRACE_DECISION("Resolved to intf {}", intf);
  route.mplsViaIs({.labelStack = via.labelOperation.labelStack,
                   .intf = intf,
                   .nextHop = via.nextHop,
                   .labelAction = Zonet::MplsLabelAction::swap,
                   .payloadType = Mpls::PayloadType::ipv4_});
}

// The interface of the adjacency's first via: a next hop gets one copy of a packet, however many vias lead to it. Empty
// if the next hop is unresolved.
Zonet::IntfId LfibMulticastStaticConfigSm::getNexthopIntf(const IpGenAddr& hop) const {
  // The lookup goes from the next hop to its FEC id, and from there to the adjacency. An id
  // without an adjacency and an adjacency without vias both count as unresolved.
  const Memtab::Fib::Fec* fec = in_.adjacencies.find(nexthopStatus_->nexthop(hop).fecId);
  if (fec && !fec->via.empty()) return fec->via[0].intf;
  TRACE_DECISION("Intf for hop not found");
  return {};
}

}  // namespace MplsAgent
