#include "MplsAgent/state/LfibNumbers.h"

#include <algorithm>

#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace MplsAgent {

LfibNumbers::LfibNumbers(std::initializer_list<Kiv::Ptr<Mpls::LfibStatus>> outputs) {
  const auto raise = [](uint32_t& last, uint32_t number) { last = std::max(last, number); };
  for (const auto& lfib : outputs) {
    Mpls::LfibStatus::viaSetAttr::forEach(
        *lfib, [&](const auto& viaSet) { raise(last_[viaSet.key().source].viaSet, viaSet.key().id); });
    Mpls::LfibStatus::viaTables([&]<class Table>() {
      Table::forEach(*lfib, [&](const auto& via) { raise(last_[via.viaKey.source].via, via.viaKey.index); });
    });
  }
}

void LfibNumbers::handleLfibBegin(Source source, const Kiv::Ptr<Mpls::LfibStatus>& lfib) const {
  const auto last = last_.find(source);
  if (last == last_.end()) return;
  const auto allocator = Mpls::lfibViaIndexAllocatorFactory(source, lfib);
  allocator->viaIndexIs(last->second.via);
  allocator->viaSetIdIs(last->second.viaSet);
}

void LfibNumbers::handleLfibEnd(Source source, const Kiv::Ptr<Mpls::LfibStatus>& lfib) {
  const auto allocator = Mpls::lfibViaIndexAllocatorFactory(source, lfib);
  last_[source] = {allocator->viaIndex(), allocator->viaSetId()};
}

}  // namespace MplsAgent
