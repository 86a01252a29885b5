#pragma once
#include "MplsAgent/state/Ptr.h"
#include "MplsAgent/tilfa/ConnectorMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/srstatus/Status.h"

namespace MplsAgent::TiLfa {

// Fills an empty connector map with the adjacency segments that the routers of the network have in one address family.
// A segment that may lead to several routers is left out. Each change writes each list once, and a segment that moves
// is in its new list before it leaves the old one.
template <class Hop>
class ConnectorMapper final : public Kiv::StateMachine {
 public:
  ConnectorMapper(Zonet::AddressFamily af, Ptr<const Memtab::SegmentRouting::Status> srStatus,
                  Ptr<ConnectorMap<Hop>> connectorMap);

 private:
  void handleInitialized() override;
  void manageAdjSegment(const Memtab::SegmentRouting::AdjacencySegmentKey& key);

  const Zonet::AddressFamily af_;
  const Ptr<const Memtab::SegmentRouting::Status> srStatus_;
  const Ptr<ConnectorMap<Hop>> connectorMap_;
};

// One entry for each segment, with the lowest metric of its links.
using AdjacencySegmentMapper = ConnectorMapper<SrcDstTuple>;
// One entry for each link of each segment.
using AdjacencySegmentMapperV2 = ConnectorMapper<ProtoLinkKey>;

}  // namespace MplsAgent::TiLfa
