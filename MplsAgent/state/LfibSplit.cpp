/*
 * Records the split of each via set, and publishes a move as two notices: the old pair, then the
 * new one.
 */
#include "MplsAgent/state/LfibSplit.h"

namespace MplsAgent {

using enum LfibSplitType;

void LfibViaSetKeyLfibSplitInfoColl::lfibSplitIs(const Mpls::LfibViaSetKey& viaSetKey, LfibSplitType lfibSplit) {
  const ViaSetKeyLfibSplitPair now{viaSetKey, lfibSplit};
  // Begins as unknownLfib, so withdrawing an unlisted via set compares equal and publishes
  // nothing.
  ViaSetKeyLfibSplitPair before{viaSetKey};
  if (Member* member = splits_.find(viaSetKey))
    before.lfibSplit = std::exchange(member->value, lfibSplit);
  else if (lfibSplit != unknownLfib)
    splits_.insert({viaSetKey, lfibSplit});
  if (before == now) return;
  if (lfibSplit == unknownLfib) splits_.take(now.viaSetKey);
  // The record has already changed here, so keyHas denies the old pair.
  if (before.lfibSplit != unknownLfib) publish(keyAttr::id(), &before, nullptr);
  if (now.lfibSplit != unknownLfib) publish(keyAttr::id(), &now, nullptr);
}

}  // namespace MplsAgent
