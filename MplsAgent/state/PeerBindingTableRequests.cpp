/*
 * Keeps an entry for a router just as long as something needs its labels. An update makes the
 * entry if it is missing and adds the requester; a removal takes the requester out, then drops the
 * entry if it was the last.
 */
#include "MplsAgent/state/PeerBindingTableRequests.h"

namespace MplsAgent {

using Mpls::RouterId;
using Zonet::AddressFamily;

void PeerBindingTableRequests::updateFibViaRequester(const RouterId& router, const Mpls::FibVia& via) {
  dsRouterIs(router)->fibViaIs(via);
}

void PeerBindingTableRequests::removeFibViaRequester(const RouterId& router, const Mpls::FibVia& via) {
  // This only looks the router up, so a stray withdrawal makes no entry.
  if (const auto entry = dsRouter(router)) entry->fibViaDel(via);
  removeOrphanBindingTableRequest(router);
}

void PeerBindingTableRequests::updatePqIdxRequester(AddressFamily af, const RouterId& router, Cspf::Lfa::PqIdx index) {
  const auto entry = dsRouterIs(router);
  if (af == AddressFamily::ipv4)
    entry->v4PqIdxIs(index);
  else
    entry->v6PqIdxIs(index);
}

void PeerBindingTableRequests::removePqIdxRequester(AddressFamily af, const RouterId& router, Cspf::Lfa::PqIdx index) {
  const auto entry = dsRouter(router);
  if (!entry) return;
  if (af == AddressFamily::ipv4)
    entry->v4PqIdxDel(index);
  else
    entry->v6PqIdxDel(index);
  removeOrphanBindingTableRequest(router);
}

uint32_t PeerBindingTableRequests::numBindingRequesters(const RouterId& router) const {
  const auto entry = dsRouter(router);
  // All three sets count together: one next hop keeps the router without any repair path.
  return entry ? entry->fibVias() + entry->v4PqIdxs() + entry->v6PqIdxs() : 0;
}

void PeerBindingTableRequests::removeOrphanBindingTableRequest(const RouterId& router) {
  if (numBindingRequesters(router) == 0) dsRouterDel(router);
}

}  // namespace MplsAgent
