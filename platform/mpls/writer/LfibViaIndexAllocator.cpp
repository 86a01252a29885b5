#include "platform/mpls/writer/LfibViaIndexAllocator.h"

#include "platform/mpls/writer/LfibWriterState.h"

namespace Mpls {

LfibViaKey LfibViaIndexAllocator::getViaKey(LfibViaType type) {
  LfibViaKey key{source_, type, 0};
  bool held = true;
  while (held || key.index == 0) {
    key.index = ++viaIndex_;
    held = false;
    LfibStatus::viaTable(type, [&]<class Table>() { held = Table::read(lfib_, key); });
  }
  return key;
}

LfibViaSetKey LfibViaIndexAllocator::getViaSetKey(LfibViaSetType type) {
  LfibViaSetKey key{0, source_, type};
  do key.id = ++viaSetId_;
  while (key.id == 0 || lfib_.viaSetHas(key));
  return key;
}

Lumo::Ptr<LfibViaIndexAllocator> lfibViaIndexAllocatorFactory(LFib::Source source, const Lumo::Ptr<LfibStatus>& lfib) {
  auto& allocator = LfibWriterState::of(lfib).allocators[source];
  if (!allocator) allocator = Lumo::make<LfibViaIndexAllocator>(source, *lfib);
  return allocator;
}

}  // namespace Mpls
