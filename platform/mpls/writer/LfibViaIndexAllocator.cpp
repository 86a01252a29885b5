/*
 * Finds a free number by counting up from the last one handed out and testing the whole key, with
 * source and type, against the LFIB. The allocators themselves are kept in the LFIB's writer
 * state, one for each source.
 */
#include "platform/mpls/writer/LfibViaIndexAllocator.h"

#include <algorithm>

#include "platform/mpls/writer/LfibWriterState.h"

namespace Mpls {

// `number` is a field of numbers_, so the key that `holds` builds moves on with each step. After
// 0xffffffff comes 0, which is skipped because 0 stands for no number yet.
template <class Holds>
void LfibViaIndexAllocator::nextFree(uint32_t& number, Holds holds) {
  const auto inOutputs = [&] { return std::ranges::any_of(outputs_, [&](const auto& lfib) { return holds(*lfib); }); };
  do {
    if (++number == 0) numbers_.wrapped = true;
  } while (number == 0 || holds(lfib_) || (numbers_.wrapped && inOutputs()));
}

LfibViaKey LfibViaIndexAllocator::getViaKey(LfibViaType type) {
  const auto key = [&] { return LfibViaKey{source_, type, numbers_.viaIndex}; };
  nextFree(numbers_.viaIndex, [&](const LfibStatus& lfib) {
    bool held = false;
    LfibStatus::viaTable(type, [&]<class Table>() { held = Table::read(lfib, key()); });
    return held;
  });
  return key();
}

LfibViaSetKey LfibViaIndexAllocator::getViaSetKey(LfibViaSetType type) {
  const auto key = [&] { return LfibViaSetKey{numbers_.viaSetId, source_, type}; };
  nextFree(numbers_.viaSetId, [&](const LfibStatus& lfib) { return lfib.viaSetHas(key()); });
  return key();
}

Lumo::Ptr<LfibViaIndexAllocator> lfibViaIndexAllocatorFactory(LFib::Source source, const Lumo::Ptr<LfibStatus>& lfib) {
  auto& allocator = LfibWriterState::of(lfib).allocators[source];
  if (!allocator) allocator = Lumo::make<LfibViaIndexAllocator>(source, *lfib);
  return allocator;
}

}  // namespace Mpls
