#pragma once
#include <optional>

#include "MplsAgent/state/FecIdInfoTable.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/fib/RouteStatus.h"
#include "platform/srstatus/Status.h"

// What the FIB says about a FEC: its route, and the vias of the route's adjacency that can carry labels.
namespace MplsAgent {

// Where a label source finds the routes of its FECs: in the segment-routing status of an IGP, or else in the route
// tables of the FIB. A family without a table has no routes.
struct FibReader {
  Ptr<const Memtab::SegmentRouting::Status> srStatus;
  Ptr<const Memtab::Fib::RouteStatus> routeStatus;
  Ptr<const Memtab::Fib6::RouteStatus> route6Status;
  Memtab::Fib::Adjacencies adjacencies;

  // The FEC's route; a default Route when the FEC has none.
  Memtab::Fib::Route getRoute(const Mpls::FwdEqvClass& fec) const;
  // The IGP holds the FEC's route back while the network converges.
  bool isDeferred(const Mpls::FwdEqvClass& fec) const;
  // The IGP's path to the FEC's prefix ends at this router, which pops the label and looks the packet up. The route of
  // algorithm 0 says so for all algorithms.
  bool isPopAndLookup(const Mpls::FwdEqvClass& fec) const;
};

// The adjacency's valid primary vias. A via is valid when the FIB pushes no label on it, and its interface is neither a
// management nor an internal one. The set is empty when only backup vias are valid. std::nullopt when no via is valid:
// FibSm and FibFecIdInfoSm then keep the vias that they have.
std::optional<FecIdInfo::Vias> primaryFibVias(const Memtab::Fib::Fec& adjacency);

}  // namespace MplsAgent
