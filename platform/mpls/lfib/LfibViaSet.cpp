/*
 * Changes a via set whose one array holds the vias first and the backups after them.
 */
#include "platform/mpls/lfib/LfibViaSet.h"

#include <algorithm>

#include "platform/kiv/value/Errors.h"

namespace Mpls {

static_assert(sizeof(LfibViaSet) == 32);

static void checkIndex(uint32_t index, uint32_t count) {
  // With 4 present, 0 to 4 pass; with 599, only 0 to 598, so a full set still allows replacing.
  Kiv::checkRange(index, 0, std::min(count, LfibViaSet::maxVias - 1), "Mpls::LfibViaIndexRange");
}

void LfibViaSet::viaKeyIs(uint32_t index, const LfibViaKey& via) {
  checkIndex(index, viaKeys());
  // Inserts before the first backup, so the backups move up by one.
  if (index == viaKeys()) vias_.insert(vias_.begin() + index, {});
  vias_[index] = via;
}

void LfibViaSet::backupViaKeyIs(uint32_t index, const LfibViaKey& via) {
  checkIndex(index, backups_);
  if (index == backups_) {
    vias_.push_back({});
    // Must be counted before viaKeys() is used below, which is the size less backups_.
    ++backups_;
  }
  vias_[viaKeys() + index] = via;
}

uint32_t LfibViaSet::viaTypeBitField() const {
  uint32_t types = 0;
  for (const LfibViaKey& via : viaKey()) types |= 1u << std::min(static_cast<uint32_t>(via.viaType), 31u);
  return types;
}

}  // namespace Mpls
