#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/cspf/Status.h"
#include "platform/zok/DedupPool.h"
#include "platform/zok/NumAllocator.h"

namespace MplsAgent::TiLfa {

// What a segment asks of the CSPF service. The default is no request.
struct TiLfaDedupKeyContent {
  Cspf::Destination dst;
  Cspf::PathConstraint constraint;
  KIV_FIELDS(MplsAgent::TiLfa::TiLfaDedupKeyContent, dst, constraint)
};

// A request to the CSPF service. It is withdrawn when the last reference to this goes.
class TiLfaDedupPathKey final : public Zok::DedupHandle<TiLfaDedupPathKey, TiLfaDedupKeyContent> {
 public:
  TiLfaDedupPathKey(const TiLfaDedupKeyContent& content, uint32_t id, uint32_t refreshReqSeq)
      : DedupHandle(content), id_(id), refreshReqSeq_(refreshReqSeq) {}

  uint32_t id() const { return id_; }
  Cspf::PathKey pathKey() const { return {content().dst, id_}; }
  // An answer with another number is one to an earlier request of the same key.
  uint32_t refreshReqSeq() const { return refreshReqSeq_; }

 private:
  const uint32_t id_, refreshReqSeq_;
};

// Writes the requests of one IGP and address family, each once however many segments have it.
//
// Ids start from 0 in each table, and the service may still be working on an earlier request of the same key. So
// sequence numbers start above those of all earlier requests: above `seqFloor`, and above those that the table finds
// and deletes at its start.
class TiLfaDedupPathKeyTable final : public Lumo::Object {
 public:
  TiLfaDedupPathKeyTable(Ptr<Cspf::Config> cspfConfig, Ptr<const Cspf::Status> cspfStatus, uint32_t seqFloor);

  // The request is written when this returns.
  Ptr<const TiLfaDedupPathKey> dedup(const TiLfaDedupKeyContent& content);
  // Withdraws all requests at once. The handles that are still held mean nothing any more.
  void withdrawAll();
  // The `seqFloor` for the next table.
  uint32_t highestSeq() const { return highestSeq_; }

 private:
  static constexpr uint32_t kMaxId = 0x7fffffff;

  void removeStalePathConfig();
  Ptr<TiLfaDedupPathKey> allocDedupConstraint(const TiLfaDedupKeyContent& content);
  void handleRemove(const TiLfaDedupPathKey& request);

  const Ptr<Cspf::Config> cspfConfig_;
  const Ptr<const Cspf::Status> cspfStatus_;
  uint32_t seqFloor_, highestSeq_;
  Zok::NumAllocator pathKeyIdAllocator_{kMaxId};
  Zok::DedupPool<TiLfaDedupPathKey> dedupTable_;
};

}  // namespace MplsAgent::TiLfa
