#pragma once
#include "platform/mpls/lfib/LfibStatus.h"

namespace Mpls {

// Hands out the keys under which one source writes its vias and via sets into an LFIB. It numbers on: each call gives a
// fresh key, also before earlier ones are written, and never one that the LFIB still holds. Nothing is given back.
//
// A source has one for each LFIB, which lives as long as that; whoever keeps it keeps the LFIB too.
class LfibViaIndexAllocator final : public Lumo::Object {
 public:
  LfibViaIndexAllocator(LFib::Source source, const LfibStatus& lfib) : source_(source), lfib_(lfib) {}

  LfibViaKey getViaKey(LfibViaType type);
  LfibViaSetKey getViaSetKey(LfibViaSetType type);

  // The numbers last handed out. An agent that starts anew sets them to the highest that its earlier run has left of
  // this source in the outputs, so that no old via is taken for a new one.
  uint32_t viaIndex() const { return viaIndex_; }
  uint32_t viaSetId() const { return viaSetId_; }
  void viaIndexIs(uint32_t index) { viaIndex_ = index; }
  void viaSetIdIs(uint32_t id) { viaSetId_ = id; }

 private:
  const LFib::Source source_;
  const LfibStatus& lfib_;
  uint32_t viaIndex_ = 0;
  uint32_t viaSetId_ = 0;
};

Lumo::Ptr<LfibViaIndexAllocator> lfibViaIndexAllocatorFactory(LFib::Source source, const Lumo::Ptr<LfibStatus>& lfib);

}  // namespace Mpls
