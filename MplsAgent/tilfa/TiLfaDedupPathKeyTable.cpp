/*
 * Turns equal contents into one shared CSPF request. For new content, dedup() has
 * allocDedupConstraint() choose an id and sequence number and then writes the request to
 * cspfConfig_; handleRemove() undoes both when the request goes.
 */
#include "MplsAgent/tilfa/TiLfaDedupPathKeyTable.h"

namespace MplsAgent::TiLfa {

TiLfaDedupPathKeyTable::TiLfaDedupPathKeyTable(Ptr<Cspf::Config> cspfConfig, Ptr<const Cspf::Status> cspfStatus,
                                               uint32_t seqFloor)
    : cspfConfig_(std::move(cspfConfig)),
      cspfStatus_(std::move(cspfStatus)),
      seqFloor_(seqFloor),
      dedupTable_([this](const TiLfaDedupPathKey& request) { handleRemove(request); }) {
  removeStalePathConfig();
  // Set only after the stale requests have raised seqFloor_, so that a table which never makes a
  // request still hands their numbers on.
  highestSeq_ = seqFloor_;
}

void TiLfaDedupPathKeyTable::removeStalePathConfig() {
  for (const Cspf::PathConfig& stale : cspfConfig_->pathConfig()) {
    // pathKeyIdAllocator_ is limited to kMaxId, so a request with a higher id isn't one of this
    // table's and stays.
    if (stale.pathKey.id > kMaxId) continue;
    seqFloor_ = std::max(seqFloor_, stale.refreshReqSeq);
    cspfConfig_->pathConfigDel(stale.pathKey);
  }
}

Ptr<const TiLfaDedupPathKey> TiLfaDedupPathKeyTable::dedup(const TiLfaDedupKeyContent& content) {
  const auto handleInsert = [&](const TiLfaDedupPathKey& request) {
    cspfConfig_->pathConfigIs({request.pathKey(), content.constraint, request.refreshReqSeq()});
  };
  return dedupTable_.findOrDedup(
      content, [&] { return allocDedupConstraint(content); }, handleInsert);
}

Ptr<TiLfaDedupPathKey> TiLfaDedupPathKeyTable::allocDedupConstraint(const TiLfaDedupKeyContent& content) {
  const uint32_t id = pathKeyIdAllocator_.getNumber();
  // The last answer to this key counts too, since a released id can be used again. With seqFloor_
  // 7, a last answer of 9 gives 10, and one of 3 gives 8.
  const uint32_t seq = std::max(seqFloor_, cspfStatus_->pathStatus({content.dst, id}).refreshRespSeq) + 1;
  highestSeq_ = std::max(highestSeq_, seq);
  return Lumo::make<TiLfaDedupPathKey>(content, id, seq);
}

void TiLfaDedupPathKeyTable::handleRemove(const TiLfaDedupPathKey& request) {
  pathKeyIdAllocator_.releaseNumber(request.id());
  cspfConfig_->pathConfigDel(request.pathKey());
}

void TiLfaDedupPathKeyTable::withdrawAll() {
  dedupTable_.disownAll();
  cspfConfig_->pathConfigDelAll();
}

}  // namespace MplsAgent::TiLfa
