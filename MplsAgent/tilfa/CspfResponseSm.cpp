/*
 * Sets up the machines that turn CSPF answers into repairs, and hands them the maps through which
 * they work together. Those that fill maps run first, then the one that builds label stacks from
 * them, and last the two that choose a repair for each segment. The maps have no other owner than
 * the machines that hold them.
 */
#include "MplsAgent/tilfa/CspfResponseSm.h"

#include "MplsAgent/tilfa/AdjSegmentRepairViaUpdateSm.h"
#include "MplsAgent/tilfa/AdjacencySegmentMapper.h"
#include "MplsAgent/tilfa/FecConfigUpdateSm.h"
#include "MplsAgent/tilfa/NodeSegmentReverseMapper.h"
#include "MplsAgent/tilfa/PqInfoReverseMapper.h"
#include "MplsAgent/tilfa/PqStatusBuilderSm.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

void CspfResponseSm::handleInitialized() {
  TRACE_HANDLER(in_.af);
  // Entries of an earlier run would otherwise remain under indexes that may by now stand for other
  // paths.
  in_.pqStatus->repairViaDelAll();
  builders_.run<NodeSegmentReverseMapper>(in_.af, in_.srMemtabStatus, in_.routerToNodeSegmentMapPerAlgo);

  const auto pqIdxToPathKeyMap = Lumo::make<PqIdxToPathKeyMap>();
  const auto pRouterToPqIdxMap = Lumo::make<PRouterToPqIdxMap>("pRouterToPqIdxMap");
  builders_.run<PqInfoReverseMapper>(in_, pRouterToPqIdxMap, pqIdxToPathKeyMap);

  // Stays null for OSPF or with the toggle off, so PqStatusBuilderSm has to accept a null map
  // here.
  Ptr<AdjSegmentConnectorMapV2> adjSegmentConnectorMapV2;
  const bool isis = in_.srIgpCtx->mplsSource().igpSource == Cspf::IgpSource::isis;
  if (isis && Kiv::getToggleState("TilfaFlexAlgoParallelLinkSupport", "rivet.json")) {
    adjSegmentConnectorMapV2 = Lumo::make<AdjSegmentConnectorMapV2>();
    builders_.run<AdjacencySegmentMapperV2>(in_.af, in_.srMemtabStatus, adjSegmentConnectorMapV2);
  }
  const auto adjSegmentConnectorMap = Lumo::make<AdjSegmentConnectorMap>();
  builders_.run<AdjacencySegmentMapper>(in_.af, in_.srMemtabStatus, adjSegmentConnectorMap);

  builders_.run<PqStatusBuilderSm>(in_, pRouterToPqIdxMap, pqIdxToPathKeyMap, adjSegmentConnectorMap,
                                   adjSegmentConnectorMapV2);
  // By now the maps and repairs that the selections read have their writers.
  selections_.run<FecConfigUpdateSm>(in_, pqIdxToPathKeyMap);
  selections_.run<AdjSegmentRepairViaUpdateSm>(in_, pqIdxToPathKeyMap);
}

}  // namespace MplsAgent::TiLfa
