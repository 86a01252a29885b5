#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/sr/Status.h"

namespace MplsAgent::TiLfa {

// A machine whose output depends on an IGP's routerIdFromVia().
class NeighbourReaderSm : public Kiv::StateMachine {
 protected:
  // Calls changed(address) when another router may be behind the next hops with that address, on any interface: an
  // entry of nhIpTable over a tunnel, or without an interface, counts for all interfaces. Calls replaced() at once, and
  // each time nhIpTable is exchanged.
  void followNeighbours(const Ptr<const Mpls::SegmentRouting::Status>& igp, auto changed, auto replaced) {
    using Table = Mpls::IntfIpToRouterIdMappingTable;
    follow<Mpls::SegmentRouting::Status::nhIpTableAttr>(igp, [=, this](const Ptr<Table>& now, const Ptr<Table>&) {
      watch<Table::fibViaToIdAttr>(now, [changed](const Mpls::FibVia& via) { changed(via.nextHop); });
      watch<Table::intfIpToIdAttr>(now, changed);
      replaced();
    });
  }
};

}  // namespace MplsAgent::TiLfa
