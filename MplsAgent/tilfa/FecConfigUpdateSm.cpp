/*
 * Chooses a repair path for a prefix segment and records it in that segment's FecConfig. Watches
 * on the FecConfigs and on the segment routing routes feed keys into the base class, and select()
 * does the writing. It takes its candidate from getBestRepairVia(), which goes from path request
 * to path status to repair via. FecConfig and srProtectedSegment have to agree: a key is listed as
 * protected when a valid repairPathIdx is written and removed when kNoPqIdx is.
 */
#include "MplsAgent/tilfa/FecConfigUpdateSm.h"

#include "platform/srstatus/PrefixSegments.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Cspf::Lfa::kNoPqIdx;
using SrStatus = Memtab::SegmentRouting::Status;

FecConfigUpdateSm::FecConfigUpdateSm(const CspfResponseInputs& inputs,
                                     const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap)
    : RepairSelectionSm(inputs, inputs.prefixAlgoKeyPathKeyMapper, pqIdxToPathKeyMap) {
  watch<FecConfigMap::fecConfigAttr>(
      in_.fecConfigMap, [this](const Mpls::FwdEqvClass& fec) { handlePathConfigInfo(PrefixAlgoKey::of(fec)); });

  // A route change can lift the reason for holding a repair back, so only withheld keys are looked
  // at again. A repair already written is not reopened by it.
  const auto handleRoute = [this](const PrefixAlgoKey& key) {
    if (isWithheld(key)) handlePathConfigInfo(key);
  };
  // Captures by copy because handleRoute is a local of the constructor and the watch outlives it.
  watch<SrStatus::srRouteAttr>(in_.srMemtabStatus, [=](const Zonet::IpGenPrefix& prefix) { handleRoute({prefix}); });
  watch<SrStatus::srRouteForPfxAlgoAttr>(in_.srMemtabStatus, handleRoute);
}

void FecConfigUpdateSm::handleDelete() {
  TRACE_HANDLER();
  // Raises changeNum even for a FecConfig that had no repair.
  for (FecConfig& fecConfig : in_.fecConfigMap->fecConfig()) {
    fecConfig.repairPathIdxIs(kNoPqIdx);
    in_.srProtectedSegment->protectedPfxSegmentDel(PrefixAlgoKey::of(fecConfig.fwdEqvClass()));
    fecConfig.changeNumInc(1);
    TRACE_DECISION("Updating changeNum for FEC: {} -> {} with invalid repairPathIdx", fecConfig.fwdEqvClass(),
                   fecConfig.changeNum());
  }
}

void FecConfigUpdateSm::tracePathKey(const Cspf::PathKey& pathKey) const {
  TRACE_DECISION("{} FecConfigUpdateSm: handlePathKey {},{}", in_.af, pathKey.dst, pathKey.id);
}

void FecConfigUpdateSm::select(const PrefixAlgoKey& key) {
  TRACE_HANDLER("prefix : {}, algo : {}", key.prefix, key.algorithm);
  const auto fecConfig = in_.fecConfigMap->fecConfig(buildFec(key));
  const RepairVia* best = fecConfig ? getBestRepairVia(key) : nullptr;
  // Nothing to install and nothing to take back, so changeNum stays as it is. Past this point
  // fecConfig is not null, because best is only looked up when there is one.
  if (!best && (!fecConfig || fecConfig->repairPathIdx() == kNoPqIdx)) {
    in_.srProtectedSegment->protectedPfxSegmentDel(key);
    return;
  }

  PqIdx pqIdx = best ? best->key().pqIdx : kNoPqIdx;
  const Kiv::Seconds time = best ? best->lastUpdatedTime : in_.scheduler->currentTime();
  const auto isWritten = [&] {
    return fecConfig->repairPathIdx() == pqIdx && fecConfig->repairPathLastUpdated() == time;
  };
  // Only a repair that differs from the written one can be held back; one already in the FecConfig
  // stays.
  if (best && !isWritten() && withholds(key)) {
    TRACE_DECISION("Primary path Intf is found in mvConfig for {}", key.prefix);
    pqIdx = kNoPqIdx;
  }
  // Asks again because isWritten() sees the changed pqIdx. Say repair 7 of time 100 is withheld:
  // the first call writes kNoPqIdx with time 100, and the next finds just that pair and returns,
  // so changeNum rises once, not on each call.
  if (isWritten()) return;

  fecConfig->repairPathIdxIs(pqIdx);
  fecConfig->repairPathLastUpdatedIs(time);
  fecConfig->changeNumInc(1);
  TRACE_DECISION("Updating changeNum  -> {} with repairPathIdx {}", fecConfig->changeNum(), pqIdx);
  if (pqIdx == kNoPqIdx)
    in_.srProtectedSegment->protectedPfxSegmentDel(key);
  else
    in_.srProtectedSegment->protectedPfxSegmentIs(key);
}

// Null when there is none; valid until the repair vias next change.
const RepairVia* FecConfigUpdateSm::getBestRepairVia(const PrefixAlgoKey& key) const {
  TRACE_HANDLER(key.prefix, key.algorithm);
  const PathConfigByConstraint* requests = mapper_->pcBySegmentFind(key);
  if (!requests) {
    TRACE_DECISION("No PathConfig");
    return nullptr;
  }
  const RepairVia* best = nullptr;
  for (const auto& request : *requests) {
    // The first request that passes all the checks wins, so the order of the requests decides.
    if (!request || best) continue;
    TRACE_DECISION("Handling pathKey: {} for {} algo: {}", request->id(), key.prefix, key.algorithm);
    const Cspf::PathStatus* status = Cspf::Status::pathStatusAttr::read(*in_.cspfStatus, request->pathKey());
    if (!status) {
      TRACE_DECISION("No PathStatus corresponding to path key: {}, id: {}", key.prefix, request->id());
      continue;
    }
    // A via counts only if the path status answers the latest request: with refreshReqSeq 5 and
    // refreshRespSeq 4 the result is still that of an older request, and the next request is
    // tried.
    const RepairVia* via = PqStatus::repairViaAttr::read(*in_.pqStatus, {status->pqIdx, key.algorithm});
    if (!via)
      TRACE_DECISION("No repair via corresponding to PqIdx {}", status->pqIdx);
    else if (request->refreshReqSeq() != status->refreshRespSeq)
      TRACE_DECISION("RefreshReqSeq: {}!= RefreshRespSeq: {}", request->refreshReqSeq(), status->refreshRespSeq);
    else
      best = via;
  }
  TRACE_DECISION("Best repair path idx for {}: {}", key.prefix, best ? best->key().pqIdx : kNoPqIdx);
  return best;
}

bool FecConfigUpdateSm::isPrimaryPathIntfPresentInMvConfig(const PrefixAlgoKey& key) const {
  const auto route = in_.srMemtabStatus->route(key);
  if (!route) {
    TRACE_DECISION("Route is not present");
    return false;
  }
  if (route->deferred) {
    TRACE_DECISION("Defered flag is set so primaryPathIntf must be present in mvConfig");
    return true;
  }
  const auto* segment = Memtab::SegmentRouting::PrefixSegments(in_.srMemtabStatus).find(key);
  const uint16_t instance = segment ? segment->routerId.lblSpaceValue : 0;
  const auto config = in_.mvConfigMemtabTable->mvConfig(getTopoId(route->routeType, instance, route->topoWord));
  if (!config) {
    TRACE_DECISION("MicroloopValidationConfig is not present");
    return false;
  }
  // Either match is enough: the adjacency the route points to, or the via now held in the
  // FecConfig.
  if (listsIntfOfAdjacency(*config, route->fecId)) return true;
  const auto fecConfig = in_.fecConfigMap->fecConfig(buildFec(key));
  if (fecConfig && listsIntfOf(*config, fecConfig->via())) return true;
  TRACE_DECISION("PrimaryPathIntf is not present in mvConfig");
  return false;
}

}  // namespace MplsAgent::TiLfa
