#include "MplsAgent/state/FecConfig.h"

namespace MplsAgent {

FecConfig::Vias FecConfig::viaAllIntf() const {
  Vias result;
  for (Hops::Walk hop(hops_); hop.valid(); hop.next())
    if (hop->inRoute) result.push_back(hop->via);
  return result;
}

bool FecConfig::viaAllIntfHas(const Mpls::FibVia& via) const {
  const Hop* hop = hops_.find(via);
  return hop && hop->inRoute;
}

void FecConfig::viaAllIntfIs(const Mpls::FibVia& via) {
  const Mpls::FibVia added = via;
  Hop& hop = findOrAdd(added);
  if (std::exchange(hop.inRoute, true)) return;
  publish(viaAllIntfAttr::id(), &added, nullptr);
}

bool FecConfig::viaAllIntfDel(const Mpls::FibVia& via) {
  Hop* hop = hops_.find(via);
  if (!hop || !hop->inRoute) return false;
  const Mpls::FibVia gone = via;
  hop->inRoute = false;
  if (!hop->usable) hops_.take(gone);
  publish(viaAllIntfAttr::id(), &gone, nullptr);
  return true;
}

void FecConfig::viaAllIntfDelAll() {
  for (const Mpls::FibVia& via : viaAllIntf()) viaAllIntfDel(via);
}

FecConfig::Vias FecConfig::via() const {
  Vias result;
  for (Hops::Walk hop(hops_); hop.valid(); hop.next())
    if (hop->usable) result.push_back(hop->via);
  return result;
}

bool FecConfig::viaHas(const Mpls::FibVia& via) const {
  const Hop* hop = hops_.find(via);
  return hop && hop->usable;
}

// A router that comes is announced before the one that it replaces goes, when both are true already.
void FecConfig::viaIs(const Mpls::FibVia& via, const Mpls::RouterId& router) {
  const Mpls::RouterId now = router;
  Hop& hop = findOrAdd(via);
  hop.usable = true;
  if (hop.router == now) return;
  const bool comes = now && !downstreamLsrHas(now);
  const Mpls::RouterId before = std::exchange(hop.router, now);
  const bool goes = before && !downstreamLsrHas(before);
  if (comes) publish(downstreamLsrAttr::id(), &now, nullptr);
  if (goes) publish(downstreamLsrAttr::id(), &before, nullptr);
}

bool FecConfig::viaDel(const Mpls::FibVia& via) {
  Hop* hop = hops_.find(via);
  if (!hop || !hop->usable) return false;
  hop->usable = false;
  const Mpls::RouterId before = std::exchange(hop->router, {});
  if (!hop->inRoute) hops_.take(via);
  if (before && !downstreamLsrHas(before)) publish(downstreamLsrAttr::id(), &before, nullptr);
  return true;
}

Mpls::RouterId FecConfig::viaRouterIdMapping(const Mpls::FibVia& via) const {
  const Hop* hop = hops_.find(via);
  return hop ? hop->router : Mpls::RouterId{};
}

FecConfig::Routers FecConfig::downstreamLsr() const {
  Routers result;
  for (Hops::Walk hop(hops_); hop.valid(); hop.next())
    if (hop->router) result.insert(hop->router);
  return result;
}

bool FecConfig::downstreamLsrHas(const Mpls::RouterId& router) const {
  for (Hops::Walk hop(hops_); hop.valid(); hop.next())
    if (hop->router == router) return true;
  return false;
}

FecConfig::Hop& FecConfig::findOrAdd(const Mpls::FibVia& via) {
  Hop* hop = hops_.find(via);
  return hop ? *hop : *hops_.insert({via});
}

}  // namespace MplsAgent
