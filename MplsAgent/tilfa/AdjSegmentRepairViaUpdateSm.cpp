/*
 * Picks the repair path for each adjacency segment and publishes its index, update time and a
 * change count. select() is the centre: it drops the status of a segment without requests and
 * otherwise has getBestRepairVia() look for a repair, which may then be withheld. The index that
 * ends up in the status, not the repair that was found, decides whether the segment is listed as
 * protected. Both outputs are therefore changed together and should stay so.
 */
#include "MplsAgent/tilfa/AdjSegmentRepairViaUpdateSm.h"

#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Cspf::Lfa::kNoPqIdx;
using Mpls::SegmentRouting::FrrProtectionMode;

void AdjSegmentRepairViaUpdateSm::handleInitialized() {
  // Requests made before the start are taken up by the walk that follows, once the base class is
  // initialized.
  RepairSelectionSm::handleInitialized();
  for (const auto& segment : mapper_->pcBySegment()) handlePathConfigInfo(segment.key());
}

// Removes segment by segment: srProtectedSegment also lists those of the other address family, which must stay.
void AdjSegmentRepairViaUpdateSm::handleDelete() {
  for (const RepairIdxStatus& status : in_.adjSegmentKeyRepairViaMap->repairIdx()) deleteRepairIdxStatus(status.key());
}

void AdjSegmentRepairViaUpdateSm::tracePathKey(const Cspf::PathKey& pathKey) const {
  TRACE_AT(Trace::kHandlerLevel, "{} dst: {}", in_.af, pathKey.dst);
}

void AdjSegmentRepairViaUpdateSm::select(const Key& key) {
  if (mapper_->pcBySegmentHas(key))
    addOrUpdateRepairIdxStatus(key);
  else
    deleteRepairIdxStatus(key);
}

void AdjSegmentRepairViaUpdateSm::addOrUpdateRepairIdxStatus(const Key& key) {
  TRACE_HANDLER("{} SID: {} isValue: {}", in_.af, key.sid.number, key.sid.isValue);
  const auto status = in_.adjSegmentKeyRepairViaMap->repairIdxIs(key);
  if (const RepairVia* best = getBestRepairVia(key)) {
    PqIdx pqIdx = best->key().pqIdx;
    const Kiv::Seconds time = best->lastUpdatedTime;
    // Captures pqIdx by reference, so the second call below compares with kNoPqIdx once the repair
    // is withheld.
    const auto isWritten = [&] { return status->pqIdx() == pqIdx && status->repairPathLastUpdated() == time; };
    if (isWritten()) {
      TRACE_DECISION("repairPathIdx hasn't changed {}", pqIdx);
      return;
    }
    // The time of a withheld repair is still written, which lets a repeated call end quietly. Say
    // the best repair is index 7 at time 100: the first call writes kNoPqIdx and 100, and the next
    // finds just that at the second isWritten() and returns without raising changeNum.
    if (withholds(key)) {
      TRACE_DECISION("PrimaryPathIntf is found in mvConfig for sid: {}", key.sid.number);
      pqIdx = kNoPqIdx;
      if (isWritten()) return;
    }
    status->pqIdxIs(pqIdx);
    // A repair computed anew under the same index counts as a change: index 7 at time 160 after 7
    // at time 100 raises changeNum.
    status->repairPathLastUpdatedIs(time);
    status->changeNumInc();
    TRACE_DECISION("Updating changeNum  -> {} with repairPathIdx {}", status->changeNum(), pqIdx);
  } else if (status->pqIdx() != kNoPqIdx) {
    // The old time may stay: the index now differs, so the same repair is written again if it
    // returns.
    status->pqIdxIs(kNoPqIdx);
    status->changeNumInc();
    TRACE_DECISION("Invalidate repairIdx changeNum:{}", status->changeNum());
  }

  if (status->pqIdx() == kNoPqIdx)
    in_.srProtectedSegment->protectedAdjSegmentDel(key);
  else
    in_.srProtectedSegment->protectedAdjSegmentIs(key);
}

void AdjSegmentRepairViaUpdateSm::deleteRepairIdxStatus(const Key& key) {
  TRACE_HANDLER("{} SID: {}, isValue: {}", in_.af, key.sid.number, key.sid.isValue);
  in_.adjSegmentKeyRepairViaMap->repairIdxDel(key);
  in_.srProtectedSegment->protectedAdjSegmentDel(key);
}

// Null when there is none; valid until the repair vias next change.
const RepairVia* AdjSegmentRepairViaUpdateSm::getBestRepairVia(const Key& key) const {
  TRACE_HANDLER("SID: {} isValue: {}", key.sid.number, key.sid.isValue);
  const RepairVia* best = nullptr;
  // The order is the preference: a link-protecting repair is used only if the node-protecting one
  // has no request, no current answer or no repair via.
  for (const FrrProtectionMode mode : {FrrProtectionMode::node, FrrProtectionMode::link}) {
    const auto request = mapper_->request(key, mode);
    const auto status = request ? in_.cspfStatus->pathStatusFind(request->pathKey()) : std::nullopt;
    if (!status) continue;
    // An answer to an earlier refresh is passed over: with request 5 and response 4, the path may
    // rest on outdated input.
    if (request->refreshReqSeq() != status->refreshRespSeq) {
      TRACE_DECISION("{}Skipping. refreshReqSeq: {} != refreshRespSeq: {}for protection: {}", in_.af,
                     request->refreshReqSeq(), status->refreshRespSeq, mode);
      continue;
    }
    best = PqStatus::repairViaAttr::read(*in_.pqStatus, {status->pqIdx, 0});
    if (best) break;
    TRACE_DECISION("{}Skipping. repair via not found for idx: {}", in_.af, status->pqIdx);
  }
  TRACE_DECISION("Best repair path idx for {}: {}", key.sid.number, best ? best->key().pqIdx : kNoPqIdx);
  return best;
}

bool AdjSegmentRepairViaUpdateSm::isPrimaryPathIntfPresentInMvConfig(const Key& key) const {
  const auto segment = in_.srCorestoreStatus->adjacencySegment(key);
  if (!segment || segment->rtrid().protocol != Mpls::Protocol::isis) return false;
  const auto config =
      in_.mvConfigMemtabTable->mvConfig({Cspf::IgpSource::isis, segment->rtrid().lblSpaceValue, segment->level()});
  // Without a config for this instance and level, no interface counts as listed.
  return config && listsIntfOfAdjacency(*config, segment->fecId());
}

}  // namespace MplsAgent::TiLfa
