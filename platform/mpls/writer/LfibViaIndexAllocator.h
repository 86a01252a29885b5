#pragma once
#include <vector>

#include "platform/mpls/lfib/LfibStatus.h"

namespace Mpls {

// Hands out the keys under which one source writes its vias and via sets into an LFIB. Each call returns the next
// number that the LFIB doesn't hold, even if the keys of earlier calls have not been written yet. Keys are not given
// back.
//
// lfibViaIndexAllocatorFactory() keeps one allocator for each source of an LFIB, until the LFIB ends. The allocator has
// only a reference to the LFIB, so hold the LFIB for as long as you hold the allocator.
class LfibViaIndexAllocator final : public Lumo::Object {
 public:
  LfibViaIndexAllocator(LFib::Source source, const LfibStatus& lfib) : source_(source), lfib_(lfib) {}

  LfibViaKey getViaKey(LfibViaType type);
  LfibViaSetKey getViaSetKey(LfibViaSetType type);

  // How far the numbering has come. For a new LFIB the agent sets this to the last numbers that the source has used
  // before, in this run or an earlier one. The output LFIBs may still hold old vias under these numbers, and a new via
  // of the same key would be taken for the old one.
  struct Numbers {
    uint32_t viaIndex = 0, viaSetId = 0;  // the numbers last handed out
    bool wrapped = false;                 // viaIndex or viaSetId has begun again at 1
  };
  const Numbers& numbers() const { return numbers_; }
  // `outputs` are the LFIBs into which the entries of this one are copied, and in which some stay longer. Once the
  // numbers have wrapped, those that an output still holds are skipped too.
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
