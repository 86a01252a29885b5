/*
 * Finds the router behind a next hop by an exact lookup and, if that fails, by a walk over
 * fibViaToId_.
 */
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"

namespace Mpls {

using Zonet::DynamicTunnelIntfId::isDynamicTunnelIntfId;

RouterId IntfIpToRouterIdMappingTable::routerIdFromVia(const FibVia& via) const {
  if (const RouterId* known = fibViaToIdFind({.nextHop = via.nextHop, .intf = via.intf})) return *known;
  RouterId lowest;
  if (via.nextHop) {
    fibViaToId_.forEach([&](const auto& entry) {
      const bool overTunnel = isDynamicTunnelIntfId(via.intf) || isDynamicTunnelIntfId(entry.k.intf);
      // The lowest id is kept so that the answer doesn't depend on the order of the walk.
      if (overTunnel && entry.k.nextHop == via.nextHop && (!lowest || entry.value < lowest)) lowest = entry.value;
    });
  }
  return lowest ? lowest : intfIpToId(via.nextHop);
}

}  // namespace Mpls
