#pragma once
#include "platform/fib/FecId.h"
#include "platform/kiv/Attributes.h"
#include "platform/routing/MetricPref.h"
#include "platform/routing/ResolverId.h"
#include "platform/routing/VrfName.h"
#include "platform/zonet/IpGenPrefix.h"

namespace Routing {

// The answer for an address. The default, like none at all, means that the address is unresolved.
struct NexthopStatusEntry {
  ResolverId resolverId;
  MetricPref metricPref;      // of the route that leads to the address
  Zonet::IpGenPrefix prefix;  // the prefix of that route
  Memtab::Fib::FecId fecId;   // the adjacency in the FIB that the route points to
  KIV_FIELDS(Routing::NexthopStatusEntry, resolverId, metricPref, prefix, fecId)
};

// A resolver's answers in one VRF.
class NexthopVrfStatus final : public Kiv::Entity {
 public:
  explicit NexthopVrfStatus(L3::VrfName vrfName) : vrfName_(std::move(vrfName)) {}
  KIV_KEY(L3::VrfName, vrfName)
  KIV_MAP(Zonet::IpGenAddr, NexthopStatusEntry, nexthop)
};

// What one resolver answers to one client.
class NexthopStatus final : public Kiv::Entity {
  KIV_ENTRIES(NexthopVrfStatus, vrf)
};

}  // namespace Routing
