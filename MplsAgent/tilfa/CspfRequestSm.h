#pragma once
#include "MplsAgent/state/SrContext.h"
#include "MplsAgent/tilfa/PathKeyMapper.h"
#include "platform/kiv/Machines.h"
#include "platform/zok/TaskScheduler.h"

namespace MplsAgent::TiLfa {
// Makes the requests of one IGP and address family: a prefix segment and an adjacency segment that need the same path
// share a request. When this machine ends, it withdraws all requests at once.
class CspfRequestSm final : public Kiv::StateMachine {
 public:
  // The sequence numbers of the requests start above `seqFloor`, the highest of the requests that were withdrawn
  // before.
  CspfRequestSm(Ptr<Zok::TaskScheduler> scheduler, Zonet::AddressFamily af, Ptr<const SrIgpContext> srIgpCtx,
                Ptr<Cspf::Config> cspfConfig, Ptr<const Cspf::Status> cspfStatus, uint32_t seqFloor);

  const Ptr<PrefixAlgoKeyPathKeyMapper>& prefixAlgoKeyPathKeyMapper() const { return prefixMapper_; }
  const Ptr<AdjSegmentKeyPathKeyMapper>& adjSegmentKeyPathKeyMapper() const { return adjMapper_; }
  uint32_t highestSeq() const { return tiLfaDedupPathKeyTable_->highestSeq(); }

 private:
  void handleInitialized() override;
  void handleDelete() override;

  const Ptr<Zok::TaskScheduler> scheduler_;
  const Zonet::AddressFamily af_;
  const Ptr<const SrIgpContext> srIgpCtx_;
  const Ptr<TiLfaDedupPathKeyTable> tiLfaDedupPathKeyTable_;
  const Ptr<PrefixAlgoKeyPathKeyMapper> prefixMapper_ = Lumo::make<PrefixAlgoKeyPathKeyMapper>();
  const Ptr<AdjSegmentKeyPathKeyMapper> adjMapper_ = Lumo::make<AdjSegmentKeyPathKeyMapper>();
  Kiv::Machines builders_;
};

}  // namespace MplsAgent::TiLfa
