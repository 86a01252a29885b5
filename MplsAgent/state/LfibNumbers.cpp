/*
 * Carries the last via set and via numbers of each label source from one LFIB of the source to the
 * next. The constructor finds them in the output LFIBs; later handleLfibEnd takes them from the
 * allocator of the old LFIB, and handleLfibBegin gives them to that of the new one. The end must
 * therefore be handled before the next beginning.
 */
#include "MplsAgent/state/LfibNumbers.h"

#include <algorithm>

namespace MplsAgent {

// A crash may leave a route without its via set, or a via set without a via. The numbers that they name count too.
LfibNumbers::LfibNumbers(std::initializer_list<Ptr<Mpls::LfibStatus>> outputs)
    : outputs_(outputs.begin(), outputs.end()) {
  using Mpls::LfibStatus;
  const auto viaSetNamed = [this](const Mpls::LfibViaSetKey& key) {
    uint32_t& last = last_[static_cast<size_t>(key.source)].viaSetId;
    last = std::max(last, key.id);
  };
  const auto viaNamed = [this](const Mpls::LfibViaKey& key) {
    uint32_t& last = last_[static_cast<size_t>(key.source)].viaIndex;
    last = std::max(last, key.index);
  };
  for (const auto& lfib : outputs) {
    LfibStatus::lfibRouteAttr::forEach(*lfib, [&](const Mpls::LfibRoute& route) { viaSetNamed(route.viaSetKey); });
    LfibStatus::viaSetAttr::forEach(*lfib, [&](const Mpls::LfibViaSet& viaSet) {
      viaSetNamed(viaSet.key());
      for (const Mpls::LfibViaKey& via : viaSet.viaAndBackupKey()) viaNamed(via);
    });
    // The vias lie in several tables but share one index for each source, so all tables count.
    LfibStatus::viaTables(
        [&]<class Table>() { Table::forEach(*lfib, [&](const auto& via) { viaNamed(via.viaKey); }); });
  }
}

void LfibNumbers::handleLfibBegin(Source source, const Ptr<Mpls::LfibStatus>& lfib) const {
  Mpls::lfibViaIndexAllocatorFactory(source, lfib)->numbersAre(last_[static_cast<size_t>(source)], outputs_);
}

void LfibNumbers::handleLfibEnd(Source source, const Ptr<Mpls::LfibStatus>& lfib) {
  // This replaces the record without taking a maximum, so it relies on the allocator having begun
  // with the numbers from handleLfibBegin.
  last_[static_cast<size_t>(source)] = Mpls::lfibViaIndexAllocatorFactory(source, lfib)->numbers();
}

}  // namespace MplsAgent
