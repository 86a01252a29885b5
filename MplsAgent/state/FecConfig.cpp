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

void FecConfig::viaAllIntfIs(const Mpls::FibVia& via) {
  const Mpls::FibVia added = via;
  Hop& hop = findOrAdd(added);
  if (std::exchange(hop.inRoute, true)) return;
  publish(viaAllIntfAttr::id(), &added, nullptr);
}

bool FecConfig::viaAllIntfDel(const Mpls::FibVia& via) {
  Hop* hop = find(via);
  if (!hop || !hop->inRoute) return false;
  const Mpls::FibVia gone = via;
  hop->inRoute = false;
  removeIfUnused(*hop);
  publish(viaAllIntfAttr::id(), &gone, nullptr);
  return true;
}

void FecConfig::viaAllIntfDelAll() {
  for (const Mpls::FibVia& via : viaAllIntf()) viaAllIntfDel(via);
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

// A router that comes is announced before the one that it replaces goes, when both are true already.
void FecConfig::viaIs(const Mpls::FibVia& via, const Mpls::RouterId& router) {
  const Mpls::RouterId now = router;
  Hop& hop = findOrAdd(via);
  hop.usable = true;
  if (hop.router == Kiv::Interned(now)) return;
  const bool comes = now && !downstreamLsrHas(now);
  const Mpls::RouterId before = std::exchange(hop.router, now);
  const bool goes = before && !downstreamLsrHas(before);
  if (comes) publish(downstreamLsrAttr::id(), &now, nullptr);
  if (goes) publish(downstreamLsrAttr::id(), &before, nullptr);
}

bool FecConfig::viaDel(const Mpls::FibVia& via) {
  Hop* hop = find(via);
  if (!hop || !hop->usable) return false;
  hop->usable = false;
  const Mpls::RouterId before = std::exchange(hop->router, {});
  removeIfUnused(*hop);
  if (before && !downstreamLsrHas(before)) publish(downstreamLsrAttr::id(), &before, nullptr);
  return true;
}

Mpls::RouterId FecConfig::viaRouterIdMapping(const Mpls::FibVia& via) const {
  const Hop* hop = find(via);
  return hop ? hop->router : Kiv::Interned<Mpls::RouterId>();
}

FecConfig::Routers FecConfig::downstreamLsr() const {
  Routers result;
  for (const Hop& hop : hops_)
    if (hop.router) result.insert(hop.router);
  return result;
}

bool FecConfig::downstreamLsrHas(const Mpls::RouterId& router) const {
  const Kiv::Interned wanted(router);
  return std::any_of(hops_.begin(), hops_.end(), [&](const Hop& hop) { return hop.router == wanted; });
}

bool FecConfig::downstreamLsrMapped() const {
  return std::any_of(hops_.begin(), hops_.end(),
                     [&](const Hop& hop) { return hop.router && mappedLsr_.contains(hop.router); });
}

void FecConfig::mappedLsrIs(const Mpls::RouterId& router) {
  if (mappedLsrHas(router)) return;
  const Mpls::RouterId added = router;
  mappedLsr_.insert(added);
  publish(mappedLsrAttr::id(), &added, nullptr);
}

void FecConfig::mappedLsrDel(const Mpls::RouterId& router) {
  if (!mappedLsrHas(router)) return;
  const Mpls::RouterId gone = router;
  mappedLsr_.erase(gone);
  publish(mappedLsrAttr::id(), &gone, nullptr);
}

static auto place(auto& hops, const Mpls::FibVia& via) {
  return std::lower_bound(hops.begin(), hops.end(), via, [](const auto& hop, const auto& v) { return hop.via < v; });
}

FecConfig::Hop* FecConfig::find(const Mpls::FibVia& via) {
  Hop* hop = place(hops_, via);
  return hop != hops_.end() && hop->via == via ? hop : nullptr;
}

FecConfig::Hop& FecConfig::findOrAdd(const Mpls::FibVia& via) {
  if (Hop* hop = find(via)) return *hop;
  const auto index = place(hops_, via) - hops_.begin();
  hops_.push_back({via});
  std::rotate(hops_.begin() + index, hops_.end() - 1, hops_.end());
  return hops_.begin()[index];
}

void FecConfig::removeIfUnused(Hop& hop) {
  if (hop.inRoute || hop.usable) return;
  std::rotate(&hop, &hop + 1, hops_.end());
  hops_.pop_back();
}

}  // namespace MplsAgent
