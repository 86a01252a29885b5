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

  // The default when the FEC has none.
  Memtab::Fib::Route getRoute(const Mpls::FwdEqvClass& fec) const;
  // The IGP holds the FEC's route back while the network converges.
  bool isDeferred(const Mpls::FwdEqvClass& fec) const;
  // The paths to the FEC's prefix end at this router, in every algorithm.
  bool isPopAndLookup(const Mpls::FwdEqvClass& fec) const;
};

// The primary ones among the valid vias: those that have no label of the FIB's, and leave over neither a management nor
// an internal interface. Nothing when not even a backup is valid: whoever has vias of the adjacency then keeps them.
std::optional<FecIdInfo::Vias> primaryFibVias(const Memtab::Fib::Fec& adjacency);

}  // namespace MplsAgent
