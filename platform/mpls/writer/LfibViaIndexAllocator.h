#pragma once
#include "platform/mpls/lfib/LfibStatus.h"

namespace Mpls {

// Hands out the keys under which one source writes its vias and via sets into an LFIB. It numbers on: each call gives a
// fresh key, also before earlier ones are written, and never one that the LFIB still holds. Nothing is given back.
//
// The numbers belong to the LFIB: all allocators of a source there, however many come and go, share them.
class LfibViaIndexAllocator final : public Lumo::Object {
 public:
  struct Numbers {
    uint32_t viaIndex = 0;
    uint32_t viaSetId = 0;
  };
  // The numbers must live as long as the LFIB.
  LfibViaIndexAllocator(LFib::Source source, Lumo::Ptr<LfibStatus> lfib, Numbers& last)
      : source_(source), lfib_(std::move(lfib)), last_(last) {}

  LfibViaKey getViaKey(LfibViaType type);
  LfibViaSetKey getViaSetKey(LfibViaSetType type);

  // The numbers last handed out. An agent that starts anew sets them to the highest that its earlier run has left of
  // this source in the outputs, so that no old via is taken for a new one.
  const Numbers& last() const { return last_; }
  void lastIs(const Numbers& last) { last_ = last; }

 private:
  const LFib::Source source_;
  const Lumo::Ptr<LfibStatus> lfib_;
  Numbers& last_;
};

Lumo::Ptr<LfibViaIndexAllocator> lfibViaIndexAllocatorFactory(LFib::Source source, const Lumo::Ptr<LfibStatus>& lfib);

}  // namespace Mpls
