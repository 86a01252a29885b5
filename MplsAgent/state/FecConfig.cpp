/*
 * Keeps the vias of a FEC and the routers behind them in two sorted arrays that are searched by
 * bisection. A via has one Hop with a flag for each of its two sets, and the Hop goes when both
 * flags are off. When the router of a usable via changes, countVia adjusts that router's count,
 * and lsrIs stores the record and keeps mappedDownstream_ in step. Notices go out only after the
 * state has changed, so a watcher reads the new state.
 */
#include "MplsAgent/state/FecConfig.h"

#include <algorithm>

namespace MplsAgent {

FecConfig::Vias FecConfig::viaAllIntf() const {
  Vias result;
  for (const Hop& hop : hops_)
    if (hop.inRoute) result.push_back(hop.via);
  return result;
}

bool FecConfig::viaAllIntfHas(const Mpls::FibVia& via) const {
  const Hop* hop = find(via);
  return hop && hop->inRoute;
}

// Bisects by next hop alone, which needs vias to be ordered by next hop first. Several vias may
// share the next hop, and some may be only usable, so the whole run is searched.
bool FecConfig::viaAllIntfLeadsTo(const Zonet::IpGenAddr& nextHop) const {
  const Hop* hop =
      std::lower_bound(hops_.begin(), hops_.end(), nextHop,
                       [](const Hop& h, const Zonet::IpGenAddr& address) { return h.via.nextHop < address; });
  for (; hop != hops_.end() && hop->via.nextHop == nextHop; ++hop)
    if (hop->inRoute) return true;
  return false;
}

void FecConfig::viaAllIntfIs(const Mpls::FibVia& via) {
  const Mpls::FibVia added = via;
  Hop& hop = findOrAdd(added);
  if (std::exchange(hop.inRoute, true)) return;
  publish(viaAllIntfAttr::id(), &added, nullptr);
}

bool FecConfig::viaAllIntfDel(const Mpls::FibVia& via) {
  Hop* hop = find(via);
  if (!hop || !hop->inRoute) return false;
  // A copy, because the caller's via may lie in the Hop that removeIfUnused erases, and the notice
  // still needs it.
  const Mpls::FibVia gone = via;
  hop->inRoute = false;
  removeIfUnused(*hop);
  publish(viaAllIntfAttr::id(), &gone, nullptr);
  return true;
}

void FecConfig::viaAllIntfDelAll() {
  // Goes through a copy, since each deletion can erase from hops_ and notify watchers. A via that
  // a watcher has already removed is passed over.
  for (Vias vias = viaAllIntf(); !vias.empty(); vias.pop_back()) viaAllIntfDel(vias.back());
}

FecConfig::Vias FecConfig::via() const {
  Vias result;
  for (const Hop& hop : hops_)
    if (hop.usable) result.push_back(hop.via);
  return result;
}

bool FecConfig::viaHas(const Mpls::FibVia& via) const {
  const Hop* hop = find(via);
  return hop && hop->usable;
}

// Both routers are counted before either notice, so a watcher of the first one already sees the new state.
void FecConfig::viaIs(const Mpls::FibVia& via, const Mpls::RouterId& router) {
  const Kiv::Interned now(router);
  Hop& hop = findOrAdd(via);
  hop.usable = true;
  const auto before = std::exchange(hop.router, now);
  // Also ends here for a new via whose router is not known: it is usable now, but counts for no
  // router.
  if (before == now) return;
  const bool comes = countVia(now, true), goes = countVia(before, false);
  if (comes) publish(downstreamLsrAttr::id(), &static_cast<const Mpls::RouterId&>(now), nullptr);
  if (goes) publish(downstreamLsrAttr::id(), &static_cast<const Mpls::RouterId&>(before), nullptr);
}

bool FecConfig::viaDel(const Mpls::FibVia& via) {
  Hop* hop = find(via);
  if (!hop || !hop->usable) return false;
  hop->usable = false;
  // The Hop may stay for the route's sake, and must then no longer name a router.
  const auto before = std::exchange(hop->router, {});
  removeIfUnused(*hop);
  if (countVia(before, false)) publish(downstreamLsrAttr::id(), &static_cast<const Mpls::RouterId&>(before), nullptr);
  return true;
}

Mpls::RouterId FecConfig::viaRouterIdMapping(const Mpls::FibVia& via) const {
  const Hop* hop = find(via);
  return hop ? hop->router : Kiv::Interned<Mpls::RouterId>();
}

FecConfig::Routers FecConfig::downstreamLsr() const {
  Routers result;
  for (const Lsr& known : lsrs_)
    if (known.vias) result.insert(known.router);
  return result;
}

bool FecConfig::downstreamLsrHas(const Mpls::RouterId& router) const { return lsr(router).vias > 0; }

FecConfig::Peers FecConfig::mappedLsr() const {
  Peers result;
  for (const Lsr& known : lsrs_)
    if (known.mapped) result.insert(known.router);
  return result;
}

bool FecConfig::mappedLsrHas(const Mpls::RouterId& router) const { return lsr(router).mapped; }

void FecConfig::mappedLsrIs(const Mpls::RouterId& router) {
  const Lsr before = lsr(router);
  if (before.mapped) return;
  lsrIs({before.router, before.vias, true});
  publish(mappedLsrAttr::id(), &static_cast<const Mpls::RouterId&>(before.router), nullptr);
}

void FecConfig::mappedLsrDel(const Mpls::RouterId& router) {
  const Lsr before = lsr(router);
  if (!before.mapped) return;
  lsrIs({before.router, before.vias, false});
  publish(mappedLsrAttr::id(), &static_cast<const Mpls::RouterId&>(before.router), nullptr);
}

static auto place(auto& lsrs, Kiv::Interned<Mpls::RouterId> router) {
  return std::lower_bound(lsrs.begin(), lsrs.end(), router, [](const auto& lsr, auto r) { return lsr.router < r; });
}

FecConfig::Lsr FecConfig::lsr(Kiv::Interned<Mpls::RouterId> router) const {
  const Lsr* found = place(lsrs_, router);
  return found != lsrs_.end() && found->router == router ? *found : Lsr{router};
}

// Takes the old record out of mappedDownstream_ and puts the new one in, so any change of either
// field comes out right. If a mapped router goes from 1 via to 0, the number falls by one and the
// record stays for its mapping; once that goes too, the record is erased.
void FecConfig::lsrIs(const Lsr& now) {
  Lsr* at = place(lsrs_, now.router);
  if (at == lsrs_.end() || at->router != now.router) at = lsrs_.insert(at, {now.router});
  if (at->vias && at->mapped) --mappedDownstream_;
  if (now.vias && now.mapped) ++mappedDownstream_;
  *at = now;
  if (!now.vias && !now.mapped) lsrs_.erase(at);
}

bool FecConfig::countVia(Kiv::Interned<Mpls::RouterId> router, bool more) {
  if (!router) return false;
  Lsr now = lsr(router);
  // True only for the step from 0 to 1 or from 1 to 0; from 2 to 1 the router stays. A router may
  // be counted down only after it was counted up, or the unsigned count would wrap.
  const bool changes = more ? now.vias++ == 0 : --now.vias == 0;
  lsrIs(now);
  return changes;
}

static auto place(auto& hops, const Mpls::FibVia& via) {
  return std::lower_bound(hops.begin(), hops.end(), via, [](const auto& hop, const auto& v) { return hop.via < v; });
}

FecConfig::Hop* FecConfig::find(const Mpls::FibVia& via) {
  Hop* hop = place(hops_, via);
  return hop != hops_.end() && hop->via == via ? hop : nullptr;
}

// A new Hop has both flags off, so the caller has to set one. The reference holds until hops_ next
// changes.
FecConfig::Hop& FecConfig::findOrAdd(const Mpls::FibVia& via) {
  Hop* hop = place(hops_, via);
  return hop != hops_.end() && hop->via == via ? *hop : *hops_.insert(hop, {via});
}

void FecConfig::removeIfUnused(Hop& hop) {
  if (!hop.inRoute && !hop.usable) hops_.erase(&hop);
}

}  // namespace MplsAgent
