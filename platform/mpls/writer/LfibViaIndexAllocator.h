#pragma once
#include <vector>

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

  // How far it has come. An agent that starts anew goes on after the highest numbers that its earlier run has left of
  // this source in the outputs, so that no old via is taken for a new one.
  struct Numbers {
    uint32_t viaIndex = 0, viaSetId = 0;  // the last handed out
    bool wrapped = false;                 // one of them has begun again at 1
  };
  const Numbers& numbers() const { return numbers_; }
  // The outputs are the LFIBs into which this one's entries are copied, and where some stay longer. Once the numbers
  // have wrapped, those that these hold are left out too.
  void numbersAre(Numbers numbers, std::vector<Lumo::Ptr<const LfibStatus>> outputs = {}) {
    numbers_ = numbers;
    outputs_ = std::move(outputs);
  }

 private:
  template <class Holds>
  void nextFree(uint32_t& number, Holds holds);

  const LFib::Source source_;
  const LfibStatus& lfib_;
  std::vector<Lumo::Ptr<const LfibStatus>> outputs_;
  Numbers numbers_;
};

Lumo::Ptr<LfibViaIndexAllocator> lfibViaIndexAllocatorFactory(LFib::Source source, const Lumo::Ptr<LfibStatus>& lfib);

}  // namespace Mpls
