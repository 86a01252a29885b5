#pragma once
#include "MplsAgent/state/Ptr.h"
#include "MplsAgent/state/RepairStatus.h"
#include "platform/cspf/Status.h"
#include "platform/kiv/Relation.h"

// The answers of the CSPF service, read backwards.
namespace MplsAgent::TiLfa {

using Cspf::Lfa::PqIdx;
using Memtab::SegmentRouting::PqIdxAlgoKey;

// The results whose P node a router is.
using PRouterToPqIdxMap = Kiv::Relation<Mpls::RouterId, PqIdx>;

// Which requests are served by which result, and in which algorithm. Each is filed in one place at most.
class PqIdxToPathKeyMap final : public Lumo::Object {
 public:
  using PathKeys = Kiv::Relation<PqIdxAlgoKey, Cspf::PathKey>;
  using AlgoSet = Kiv::Relation<PqIdx, uint8_t>;

  Ptr<const PathKeys> pathKeys() const { return pathKeys_; }
  // The algorithms in which a result has requests.
  Ptr<const AlgoSet> algoSet() const { return algoSet_; }

  // A key that is in this place already leaves it and comes back: only that tells of a new answer with the old index.
  // The algorithm is told first, so that the new labels are queued before the routes that lose the old ones.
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
