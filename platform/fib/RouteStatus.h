#pragma once
#include "platform/fib/FecId.h"
#include "platform/memtab/Table.h"
#include "platform/routing/MetricPref.h"
#include "platform/zonet/IpGenPrefix.h"

namespace Memtab::Fib {

// A route of the FIB. The default stands for "no route".
struct Route {
  Zonet::IpGenPrefix prefix;
  FecId fecId;  // the adjacency that the route points to
  Routing::MetricPref metricPref;
  KIV_FIELDS(Memtab::Fib::Route, prefix, fecId, metricPref)

  const Zonet::IpGenPrefix& key() const { return prefix; }
};

// The routes of one address family in the default VRF.
class RouteTable : public Kiv::Entity {
  KIV_TABLE(Route, route)
};

// The routes of IPv4.
class RouteStatus final : public RouteTable {};

}  // namespace Memtab::Fib

namespace Memtab::Fib6 {
using Fib::Route;
class RouteStatus final : public Fib::RouteTable {};
}  // namespace Memtab::Fib6
