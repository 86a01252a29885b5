#pragma once
#include "MplsAgent/tilfa/CspfResponseInputs.h"
#include "MplsAgent/tilfa/NeighbourReaderSm.h"
#include "MplsAgent/tilfa/PqIdxMaps.h"
#include "MplsAgent/tilfa/RepairLabels.h"
#include "platform/zok/ReviewQueue.h"

namespace MplsAgent::TiLfa {

// Keeps a repair via in `pqStatus` for each result of the CSPF service and each algorithm that uses it, as long as its
// labels are known and the hardware can put them on. A change of anything that RepairLabels reads only queues the keys
// whose labels it may change, so a burst of changes costs one computation for each key.
//
// The lastUpdatedTime of a repair via is its version: it stays while the content is the same, and rises with each
// change, even if the clock has not moved.
class PqStatusBuilderSm final : public NeighbourReaderSm {
 public:
  // adjSegmentConnectorMapV2 may be null.
  PqStatusBuilderSm(const CspfResponseInputs& inputs, Ptr<const PRouterToPqIdxMap> pRouterToPqIdxMap,
                    const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap,
                    Ptr<const AdjSegmentConnectorMap> adjSegmentConnectorMap,
                    Ptr<const AdjSegmentConnectorMapV2> adjSegmentConnectorMapV2);

 private:
  using PqInfo = Cspf::Lfa::PqInfo;

  void watchSegments();
  void watchPeerLabels();
  void handleInitialized() override;

  // Each queues the keys whose labels the change may concern.
  void handleAllPqInfos();
  void handleLabelStackSize();
  void handleFibViaToId(const Zonet::IpGenAddr& address);
  void handleGlobalBlock(const Mpls::RouterId& router);
  void handleRouterNodeSegment(const Mpls::RouterId& router, uint8_t algo);
  void handleAdjacencySegmentConnector(const SrcDstTuple& hop);
  void handleAdjacencySegmentConnectorV2(const Cspf::LinkKey& link);
  void handlePeerLabelBindingTable(const Mpls::RouterId& router);
  void handlePeerMplsLabel(const Mpls::RouterId& router, const Mpls::FwdEqvClass& fec);
  bool needsPeerLabel(const PqInfo& result, const Mpls::RouterId& router, const Mpls::FwdEqvClass& fec) const;
  template <class Test>
  void handlePqInfosWith(Test test);
  void handlePqInfo(PqIdx pqIdx);
  void handlePqInfoWithAlgo(PqIdx pqIdx, uint8_t algo);
  void reviewQueueIs(const PqIdxAlgoKey& key);

  void review(const PqIdxAlgoKey& key);
  bool isAcceptable(PqIdx pqIdx, const Zonet::BoundedMplsLabelStack& stack) const;
  void repairViaIs(RepairVia via);
  void repairViaDel(const PqIdxAlgoKey& key);

  const CspfResponseInputs in_;
  const RepairLabels labels_;
  const Ptr<const PRouterToPqIdxMap> pRouterToPqIdxMap_;
  const Ptr<const PqIdxToPathKeyMap::AlgoSet> algoSet_;
  // The algorithms in which a result has a repair via. A repair via that no request uses is kept up to date too, as an
  // answer may give it to a request at any moment.
  const Ptr<PqIdxToPathKeyMap::AlgoSet> built_ = Lumo::make<PqIdxToPathKeyMap::AlgoSet>("built");
  // How many labels the hardware could put on a packet when this machine started, and the limit: the smaller of that
  // and what the hardware can do now. A higher number counts only for the next PqStatusBuilderSm.
  const uint8_t firstLabelStackSize_;
  uint8_t nexthopGroupMplsLabelStackSize_;
  Kiv::Seconds lastUpdatedTime_ = -Kiv::kNever;  // of the latest repair via
  Zok::ReviewQueue<PqIdxAlgoKey> reviewQueue_;
};

}  // namespace MplsAgent::TiLfa
