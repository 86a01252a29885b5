#include "MplsAgent/tilfa/PqInfoReverseMapper.h"

#include "MplsAgent/tilfa/RepairPath.h"
#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaCspfResponseSm");

namespace MplsAgent::TiLfa {

using Cspf::PathKey;

PqInfoReverseMapper::PqInfoReverseMapper(CspfResponseInputs inputs, Ptr<PRouterToPqIdxMap> pRouterToPqIdxMap,
                                         Ptr<PqIdxToPathKeyMap> pqIdxToPathKeyMap)
    : in_(std::move(inputs)),
      pRouterToPqIdxMap_(std::move(pRouterToPqIdxMap)),
      pqIdxToPathKeyMap_(std::move(pqIdxToPathKeyMap)),
      pkReviewQueue_(this, in_.scheduler, stringValue(in_.af) + "-pqInfoReverseMapper",
                     [this](const PathKey& pathKey) { reviewPathKey(pathKey); }) {
  pkReviewQueue_.endOfRunIs([this] {
    TRACE_DECISION("{} Processed {} path keys from the queue in this walk", in_.af, pkReviewQueue_.reviewed());
  });
  const auto queue = [this](const PathKey& pathKey) { addPathKeyToReviewQueue(pathKey); };
  watch<Cspf::Status::pqInfoAttr>(in_.cspfStatus, [this](PqIdx pqIdx) { handlePqInfo(pqIdx); });
  watch<Cspf::Status::pathStatusAttr>(in_.cspfStatus, [this](const PathKey& pathKey, const Cspf::PathStatus* before) {
    if (before && !in_.cspfStatus->pathStatusHas(pathKey)) handleAnswerDel(*before);
    addPathKeyToReviewQueue(pathKey);
  });
  watch<PrefixAlgoKeyPathKeyMapper::SegmentsByPk::keyAttr>(in_.prefixAlgoKeyPathKeyMapper->segmentsByPk(), queue);
  watch<AdjSegmentKeyPathKeyMapper::SegmentsByPk::keyAttr>(in_.adjSegmentKeyPathKeyMapper->segmentsByPk(), queue);
}

void PqInfoReverseMapper::handleInitialized() {
  TRACE_HANDLER(in_.af);
  TRACE_DECISION("{}Iterating over all PqInfo to build the pRouterToPqIdxMap", in_.af);
  for (const Cspf::Lfa::PqInfo& result : in_.cspfStatus->pqInfo()) handlePqInfo(result.pqIdx);
  for (const Cspf::PathStatus& status : in_.cspfStatus->pathStatus()) addPathKeyToReviewQueue(status.pathKey);
}

void PqInfoReverseMapper::handleDelete() {
  TRACE_DECISION("{} Cleaning up state in the PqInfoReverseMapper", in_.af);
  for (const auto& [pqIdx, ends] : Kiv::MapRange<PqIdx, Ends>(pqInfoCache_))
    in_.plbtRequests->removePqIdxRequester(in_.af, ends.qNode, pqIdx);
}

void PqInfoReverseMapper::handlePqInfo(PqIdx pqIdx) {
  TRACE_HANDLER(in_.af, pqIdx);
  const auto cached = pqInfoCache_.take(pqIdx);
  const Ends before = cached ? cached->value : Ends();
  Ends now;
  if (const Cspf::Lfa::PqInfo* result = findPqInfo(*in_.cspfStatus, pqIdx)) {
    now = {pNodeOf(*result), qNodeOf(*result)};
    pqInfoCache_.insert({pqIdx, now});
  }

  if (before.pNode != now.pNode) pRouterToPqIdxMap_->linkDel(before.pNode, pqIdx);
  if (now.pNode) pRouterToPqIdxMap_->linkIs(now.pNode, pqIdx);
  // A Q node that stays is not given up in between: its binding table, with a label for every prefix segment, would be
  // removed and built again.
  if (before.qNode != now.qNode) in_.plbtRequests->removePqIdxRequester(in_.af, before.qNode, pqIdx);
  if (now.qNode) in_.plbtRequests->updatePqIdxRequester(in_.af, now.qNode, pqIdx);
}

// RepairSelectionSm may have read an answer whose path key still waits here for its first review. When the answer goes,
// the key is added to pqIdxToPathKeyMap_ all the same: only a change there makes RepairSelectionSm choose again.
void PqInfoReverseMapper::handleAnswerDel(const Cspf::PathStatus& gone) {
  const auto algorithm = algorithmOf(gone.pathKey);
  if (algorithm && !pqIdxToPathKeyMap_->pathKeyHas(gone.pathKey))
    pqIdxToPathKeyMap_->pathKeyIs(gone.pathKey, {gone.pqIdx, *algorithm});
}

void PqInfoReverseMapper::addPathKeyToReviewQueue(const PathKey& pathKey) {
  TRACE_HANDLER("{} Dst: {}, id: {}", in_.af, pathKey.dst, pathKey.id);
  if (!pkReviewQueue_.pending()) TRACE_DECISION("{}: Scheduling PqInfoReverseMapper walk", in_.af);
  pkReviewQueue_.add(pathKey);
}

void PqInfoReverseMapper::reviewPathKey(const PathKey& pathKey) {
  if (pkReviewQueue_.reviewed() == 1) TRACE_DECISION("PqInfoReverseMapperSm walk is running");
  TRACE_DECISION("{}, Processing path key dst: {}, id: {} from review queue", in_.af, pathKey.dst, pathKey.id);
  const auto status = in_.cspfStatus->pathStatusFind(pathKey);
  const auto algorithm = algorithmOf(pathKey);
  if (status && algorithm)
    pqIdxToPathKeyMap_->pathKeyIs(pathKey, {status->pqIdx, *algorithm});
  else
    pqIdxToPathKeyMap_->pathKeyDel(pathKey);
}

// All segments of a request have the same algorithm, as it is part of the constraint. None when no segment has the
// request.
std::optional<uint8_t> PqInfoReverseMapper::algorithmOf(const PathKey& pathKey) const {
  const auto prefixes = in_.prefixAlgoKeyPathKeyMapper->segmentsByPk()->values(pathKey);
  if (prefixes.size()) return (*prefixes.begin()).algorithm;
  if (in_.adjSegmentKeyPathKeyMapper->segmentsByPk()->keyHas(pathKey)) return 0;
  return {};
}

}  // namespace MplsAgent::TiLfa
