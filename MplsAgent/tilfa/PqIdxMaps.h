#pragma once
#include "MplsAgent/state/Ptr.h"
#include "MplsAgent/state/RepairStatus.h"
#include "platform/cspf/Status.h"
#include "platform/kiv/Relation.h"

// The answers of the CSPF service the other way round: from P nodes to results, and from results to requests.
namespace MplsAgent::TiLfa {

using Cspf::Lfa::PqIdx;
using Memtab::SegmentRouting::PqIdxAlgoKey;

// For each router, the results that have it as their P node.
using PRouterToPqIdxMap = Kiv::Relation<Mpls::RouterId, PqIdx>;

// Which requests are served by which result, and in which algorithm. A request has at most one `place`: the index of
// its result, with the algorithm.
class PqIdxToPathKeyMap final : public Lumo::Object {
 public:
  using PathKeys = Kiv::Relation<PqIdxAlgoKey, Cspf::PathKey>;
  using AlgoSet = Kiv::Relation<PqIdx, uint8_t>;

  Ptr<const PathKeys> pathKeys() const { return pathKeys_; }
  // The algorithms in which a result has requests.
  Ptr<const AlgoSet> algoSet() const { return algoSet_; }

  // A request that has this place already is removed from it and added again: otherwise RepairSelectionSm wouldn't hear
  // of a new answer with the same index. algoSet_ is written first, so that PqStatusBuilderSm queues the new labels
  // before the routes that lose the old ones are queued.
  void pathKeyIs(const Cspf::PathKey& pathKey, PqIdxAlgoKey place) {
    algoSet_->linkIs(place.pqIdx, place.algo);
    const auto before = pathKeyCache_.take(pathKey);
    pathKeyCache_.insert({pathKey, place});
    if (before) pathKeys_->linkDel(before->value, pathKey);
    pathKeys_->linkIs(place, pathKey);
    if (before) dropIfUnused(before->value);
  }
  bool pathKeyHas(const Cspf::PathKey& pathKey) const { return pathKeyCache_.find(pathKey); }
  void pathKeyDel(const Cspf::PathKey& pathKey) {
    const auto before = pathKeyCache_.take(pathKey);
    if (!before) return;
    pathKeys_->linkDel(before->value, pathKey);
    dropIfUnused(before->value);
  }

 private:
  void dropIfUnused(PqIdxAlgoKey place) {
    if (!pathKeys_->keyHas(place)) algoSet_->linkDel(place.pqIdx, place.algo);
  }

  const Ptr<PathKeys> pathKeys_ = Lumo::make<PathKeys>("pathKeyMap");
  const Ptr<AlgoSet> algoSet_ = Lumo::make<AlgoSet>("algoSet");
  Kiv::Map<Cspf::PathKey, PqIdxAlgoKey> pathKeyCache_;
};

}  // namespace MplsAgent::TiLfa
