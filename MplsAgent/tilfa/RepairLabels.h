#pragma once
#include "MplsAgent/state/RouterToNodeSegment.h"
#include "MplsAgent/tilfa/ConnectorMap.h"
#include "platform/cspf/Status.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/sr/Status.h"
#include "platform/srstatus/Status.h"
#include "platform/zonet/BoundedMplsLabelStack.h"

namespace MplsAgent::TiLfa {

// The rules that turn a repair path into labels, and the tables that they read. They write nothing.
struct RepairLabels {
  using PqInfo = Cspf::Lfa::PqInfo;

  // The neighbour behind the result's next hop; the empty id when that is not known.
  Mpls::RouterId getFirstHopRouter(const PqInfo& result) const;

  // The labels that take a packet from the first hop to the Q node. From the top: the first hop's label for the P node,
  // then an adjacency label for each hop from P to Q. The label for P is left out when P is the first hop; also, in
  // algorithm 0, when the adjacency segment that leaves P is global, and so itself leads to P. When no label is needed,
  // the stack is implicit null.
  //
  // The stack is empty when the first hop or a label is not known, when there are too many labels for a stack, and when
  // the result has no path, or links that don't join the routers of its path.
  Zonet::BoundedMplsLabelStack getRepairLabelStack(const PqInfo& result, uint8_t algo) const;

  Zonet::AddressFamily af{};
  Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus;
  Ptr<const Memtab::SegmentRouting::Status> srStatus;
  Ptr<const RouterToNodeSegmentMapPerAlgo> routerToNodeSegmentMapPerAlgo;
  Ptr<const Mpls::LabelBindingTableColl> plbtColl;
  Ptr<const AdjSegmentConnectorMap> adjSegmentConnectorMap;
  // Null where flexible algorithms don't tell parallel links apart.
  Ptr<const AdjSegmentConnectorMapV2> adjSegmentConnectorMapV2;
};

}  // namespace MplsAgent::TiLfa
