#pragma once
#include <array>

#include "platform/fib/FecId.h"
#include "platform/fib/FibVia.h"
#include "platform/kiv/value/SmallArray.h"
#include "platform/memtab/Table.h"
#include "platform/zonet/MplsLabel.h"

// The adjacencies of the FIB: where packets leave. Many routes (platform/fib/RouteStatus.h) share one, and name it by
// its FecId; when a link fails, the FIB rewrites the adjacency and the routes stand as they are. An adjacency may be
// published before the routes that name it, or after.
//
// The FIB publishes its adjacencies either all in one table, or in one for each address family. Readers take an
// `Adjacencies`, and need not know which.
namespace Memtab::Fib {

// A next hop of an adjacency.
struct Via {
  static constexpr uint32_t kFibViaFlag = 2;

  Zonet::IpGenAddr hop;
  Zonet::IntfId intf;
  Zonet::MplsLabel mplsLabel;  // the label that the FIB pushes for this next hop; mostly none
  uint32_t flags = 0;
  KIV_FIELDS(Memtab::Fib::Via, hop, intf, mplsLabel, flags)

  // The same next hop in the form that the label sources use.
  Mpls::FibVia fibVia() const { return {.nextHop = hop, .intf = intf, .flag = (flags & kFibViaFlag) != 0}; }
};

// An adjacency.
struct Fec {
  static constexpr uint32_t kNoNexthopGroup = 0xffffffff;

  FecId fecId;
  Kiv::SmallArray<Via, 1> via;       // at most 600
  uint32_t backupViaStart = 0;       // the vias from here on take over when all others fail; 0: there are none
  uint32_t nhgId = kNoNexthopGroup;  // the next-hop group that the adjacency stands for
  bool ucmpEligible = false;  // its vias may get unequal shares of the traffic; set only in FibGen::ForwardingStatus
  KIV_FIELDS(Memtab::Fib::Fec, fecId, via, backupViaStart, nhgId, ucmpEligible)

  const FecId& key() const { return fecId; }
  // How many vias, counted from the first, are no backups.
  uint32_t primaryVias() const { return backupViaStart && backupViaStart < via.size() ? backupViaStart : via.size(); }
};

class AdjacencyTable : public Kiv::Entity {
  KIV_TABLE(Fec, fec)
};

// The adjacencies of IPv4.
class ForwardingStatus final : public AdjacencyTable {};

}  // namespace Memtab::Fib

namespace Memtab::Fib6 {
using Fib::Fec, Fib::Via;
class ForwardingStatus final : public Fib::AdjacencyTable {};
}  // namespace Memtab::Fib6

namespace Memtab::FibGen {
using Fib::Fec, Fib::Via;
// The adjacencies of both families.
class ForwardingStatus final : public Fib::AdjacencyTable {};
}  // namespace Memtab::FibGen

namespace Memtab::Fib {

// The adjacencies, whichever tables they are in. The tables that the FIB doesn't fill are null.
//
//   for (const auto& table : adjacencies_.tables())
//     watch<AdjacencyTable::fecAttr>(table, [this](const FecId& id) { handleAdjacency(id); });
struct Adjacencies {
  Kiv::Ptr<const FibGen::ForwardingStatus> forwardingGenStatus;
  Kiv::Ptr<const ForwardingStatus> forwardingStatus;
  Kiv::Ptr<const Fib6::ForwardingStatus> forwarding6Status;

  std::array<Kiv::Ptr<const AdjacencyTable>, 3> tables() const {
    return {forwardingGenStatus, forwardingStatus, forwarding6Status};
  }
  // Null when there is none; valid until the FIB next changes.
  const Fec* find(FecId id) const;
  // The adjacency `id` of a route of the family `af`. An IPv6 route may use an IPv4 adjacency, but no IPv4
  // route an IPv6 adjacency.
  const Fec* findForRoute(Zonet::AddressFamily af, FecId id) const;

  bool operator==(const Adjacencies&) const = default;
};

}  // namespace Memtab::Fib
