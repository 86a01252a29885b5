#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/sr/Status.h"

namespace MplsAgent::TiLfa {

// A machine that has to know which router is behind a next hop. It asks the IGP's status (routerIdFromVia), and
// followNeighbours() tells it when to ask again.
class NeighbourReaderSm : public Kiv::StateMachine {
 protected:
  // Calls changed(address) when another router may be behind the next hops with this address, on whatever interface:
  // one entry of the IGP's table may speak for several. Calls replaced() when any next hop may have another router: at
  // once, and each time the IGP publishes another table.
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
