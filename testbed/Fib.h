/*
 * Writes routes and adjacencies into the tables that the FIB would publish. Each call picks its
 * table by address family, taken from the prefix for a route and from the id for an adjacency. A
 * route names its adjacency by id alone, and nothing here checks that the adjacency exists.
 */
#pragma once
#include "platform/fib/ForwardingStatus.h"
#include "platform/fib/RouteStatus.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/routing/L3Config.h"
#include "testbed/Router.h"
#include "testbed/Vias.h"

namespace Testbed {

// Plays the FIB. It publishes the adjacencies where the FEC mode and the toggle "FibGenMountPath" say when it is made.
class Fib {
 public:
  using FecId = Memtab::Fib::FecId;

  explicit Fib(const Router& router)
      : routes(router.shared<Memtab::Fib::RouteStatus>("routing/status")),
        routes6(router.shared<Memtab::Fib6::RouteStatus>("routing6/status")) {
    // Mode and toggle are read just once, here, so both must be set before the Fib is made; a
    // later change does not move it to other tables.
    const bool unified = router.central<L3::Config>("l3/config")->fecMode() == L3::FecMode::unified;
    const std::string table = unified ? "/unifiedStatus" : "/status";
    if (Kiv::getToggleState("FibGenMountPath", "RoutingLib.json")) {
      // Both pointers name one table here, so the family in an id no longer decides where the
      // adjacency goes.
      ipv4_ = ipv6_ = router.shared<Memtab::FibGen::ForwardingStatus>("forwardingGen" + table);
    } else {
      ipv4_ = router.shared<Memtab::Fib::ForwardingStatus>("forwarding" + table);
      ipv6_ = router.shared<Memtab::Fib6::ForwardingStatus>("forwarding6" + table);
    }
  }

  // The id of an adjacency of IPv6.
  static FecId ipv6Id(uint64_t number) { return {uint64_t{1} << 56 | number}; }

  void adjacencyIs(FecId id, const std::vector<Mpls::FibVia>& vias) const { adjacencyIs(adjacencyOver(id, vias)); }
  void adjacencyIs(Memtab::Fib::Fec adjacency) const {
    // The table is looked up first because the id is read from the adjacency, which is then moved
    // away.
    Memtab::Fib::AdjacencyTable& table = tableOf(adjacency.fecId);
    table.fecIs(std::move(adjacency));
  }
  void adjacencyDel(FecId id) const { tableOf(id).fecDel(id); }
  // The default when there is none.
  Memtab::Fib::Fec adjacency(FecId id) const { return tableOf(id).fec(id); }
  Memtab::Fib::AdjacencyTable& tableOf(FecId id) const {
    return id.af() == Zonet::AddressFamily::ipv6 ? *ipv6_ : *ipv4_;
  }

  // The default is metric 10 with preference 115, the preference that Igp::routeIs() gives to
  // IS-IS.
  void routeIs(const Zonet::IpGenPrefix& prefix, FecId id, Routing::MetricPref metricPref = {10, 115}) const {
    tableOf(prefix).routeIs({prefix, id, metricPref});
  }
  void routeDel(const Zonet::IpGenPrefix& prefix) const { tableOf(prefix).routeDel(prefix); }

  const Ptr<Memtab::Fib::RouteTable> routes, routes6;

 private:
  Memtab::Fib::RouteTable& tableOf(const Zonet::IpGenPrefix& prefix) const {
    return prefix.af() == Zonet::AddressFamily::ipv6 ? *routes6 : *routes;
  }

  Ptr<Memtab::Fib::AdjacencyTable> ipv4_, ipv6_;
};

}  // namespace Testbed
