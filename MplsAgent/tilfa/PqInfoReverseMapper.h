#pragma once
#include "MplsAgent/tilfa/CspfResponseInputs.h"
#include "MplsAgent/tilfa/PqIdxMaps.h"
#include "platform/zok/ReviewQueue.h"

namespace MplsAgent::TiLfa {

// Fills two empty maps from the answers of the CSPF service: PRouterToPqIdxMap within the notice of each result, and
// PqIdxToPathKeyMap from a queue of path keys. It also requests the binding table of each result's Q node, whose labels
// go beneath the repair stack, until the result or this machine ends.
class PqInfoReverseMapper final : public Kiv::StateMachine {
 public:
  PqInfoReverseMapper(CspfResponseInputs inputs, Ptr<PRouterToPqIdxMap> pRouterToPqIdxMap,
                      Ptr<PqIdxToPathKeyMap> pqIdxToPathKeyMap);

 private:
  // Empty ids where a result names no router.
  struct Ends {
    Mpls::RouterId pNode, qNode;
  };

  void handleInitialized() override;
  void handleDelete() override;
  void handlePqInfo(PqIdx pqIdx);
  void handleAnswerDel(const Cspf::PathStatus& gone);
  void addPathKeyToReviewQueue(const Cspf::PathKey& pathKey);
  void reviewPathKey(const Cspf::PathKey& pathKey);
  std::optional<uint8_t> algorithmOf(const Cspf::PathKey& pathKey) const;

  const CspfResponseInputs in_;
  const Ptr<PRouterToPqIdxMap> pRouterToPqIdxMap_;
  const Ptr<PqIdxToPathKeyMap> pqIdxToPathKeyMap_;
  Kiv::Map<PqIdx, Ends> pqInfoCache_;
  Zok::ReviewQueue<Cspf::PathKey> pkReviewQueue_;
};

}  // namespace MplsAgent::TiLfa
