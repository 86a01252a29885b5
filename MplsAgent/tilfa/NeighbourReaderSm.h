#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/sr/Status.h"

namespace MplsAgent::TiLfa {

// A machine whose output depends on an IGP's routerIdFromVia().
class NeighbourReaderSm : public Kiv::StateMachine {
 protected:
  // Calls changed(address) when the answer may be another for a next hop with that address, on whichever interface: an
  // entry over a tunnel, or without an interface, stands for them all. Calls replaced() at once, and for each new
  // table.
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
