#include "MplsAgent/state/LfibNumbers.h"

#include <algorithm>

#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace MplsAgent {

// A crash may leave a route without its via set, or a via set without a via. The numbers that they name count too.
LfibNumbers::LfibNumbers(std::initializer_list<Kiv::Ptr<Mpls::LfibStatus>> outputs) {
  using Mpls::LfibStatus;
  const auto viaSetNamed = [this](const Mpls::LfibViaSetKey& key) {
    uint32_t& last = last_[static_cast<size_t>(key.source)].viaSet;
    last = std::max(last, key.id);
  };
  const auto viaNamed = [this](const Mpls::LfibViaKey& key) {
    uint32_t& last = last_[static_cast<size_t>(key.source)].via;
    last = std::max(last, key.index);
  };
  for (const auto& lfib : outputs) {
    LfibStatus::lfibRouteAttr::forEach(*lfib, [&](const Mpls::LfibRoute& route) { viaSetNamed(route.viaSetKey); });
    LfibStatus::viaSetAttr::forEach(*lfib, [&](const Mpls::LfibViaSet& viaSet) {
      viaSetNamed(viaSet.key());
      for (const Mpls::LfibViaKey& via : viaSet.viaKey()) viaNamed(via);
      for (const Mpls::LfibViaKey& via : viaSet.backupViaKey()) viaNamed(via);
    });
    LfibStatus::viaTables(
        [&]<class Table>() { Table::forEach(*lfib, [&](const auto& via) { viaNamed(via.viaKey); }); });
  }
}

void LfibNumbers::handleLfibBegin(Source source, const Kiv::Ptr<Mpls::LfibStatus>& lfib) const {
  const Last& last = last_[static_cast<size_t>(source)];
  const auto allocator = Mpls::lfibViaIndexAllocatorFactory(source, lfib);
  allocator->viaIndexIs(last.via);
  allocator->viaSetIdIs(last.viaSet);
}

void LfibNumbers::handleLfibEnd(Source source, const Kiv::Ptr<Mpls::LfibStatus>& lfib) {
  const auto allocator = Mpls::lfibViaIndexAllocatorFactory(source, lfib);
  last_[static_cast<size_t>(source)] = {allocator->viaIndex(), allocator->viaSetId()};
}

}  // namespace MplsAgent
