#pragma once
#include "platform/cspf/PqIdx.h"
#include "platform/fib/FibVia.h"
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/RouterId.h"

namespace MplsAgent {

// A router whose labels are needed, and its requesters: the next hops and the repair paths that need them.
class DownstreamRouter final : public Kiv::Entity {
 public:
  explicit DownstreamRouter(const Mpls::RouterId& routerId) : routerId_(routerId) {}

  KIV_KEY(Mpls::RouterId, routerId)
  // The next hops that lead to it.
  KIV_SET(Mpls::FibVia, fibVia)
  // The repair paths that end at it: it is their Q node.
  KIV_SET(Cspf::Lfa::PqIdx, v4PqIdx)
  KIV_SET(Cspf::Lfa::PqIdx, v6PqIdx)
};

// The routers of an IGP for which peer binding tables are made: a table has a label for every prefix segment, too many
// to keep for every router of the network. A router is listed from its first requester to its last. To register twice,
// or to withdraw what is not registered, changes nothing.
class PeerBindingTableRequests final : public Kiv::Entity {
 public:
  void updateFibViaRequester(const Mpls::RouterId& router, const Mpls::FibVia& via);
  void removeFibViaRequester(const Mpls::RouterId& router, const Mpls::FibVia& via);
  void updatePqIdxRequester(Zonet::AddressFamily af, const Mpls::RouterId& router, Cspf::Lfa::PqIdx index);
  void removePqIdxRequester(Zonet::AddressFamily af, const Mpls::RouterId& router, Cspf::Lfa::PqIdx index);
  // An address of the router counts as a next hop without an interface.
  void updateIntfIpRequester(const Mpls::RouterId& router, const Zonet::IpGenAddr& address) {
    updateFibViaRequester(router, {.nextHop = address});
  }
  void removeIntfIpRequester(const Mpls::RouterId& router, const Zonet::IpGenAddr& address) {
    removeFibViaRequester(router, {.nextHop = address});
  }

  uint32_t numBindingRequesters(const Mpls::RouterId& router) const;
  // Drops a router that has no requester.
  void removeOrphanBindingTableRequest(const Mpls::RouterId& router);

  KIV_ENTRIES(DownstreamRouter, dsRouter)
};

}  // namespace MplsAgent
