/*
 * Copies the tags of a mapping from lfib_ to the outputs that splits_ names for its key. Notices
 * only queue a key, tag and output; processDot1qVlanIdLfibSplit() later compares the tables as
 * they are then and adds, keeps or deletes the tag. A tag whose deletion is not yet allowed is not
 * remembered: handleCleanDot1qVlan() and handleDot1qVlanKeyMbb() find it again in the output when
 * the deletion may go ahead.
 */
#include "MplsAgent/split/LfibSplitDot1qVlanSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::LfibDot1qTagToVlan;
using Mpls::LfibStatus;

TRACE_MODULE("LfibSplitDot1qVlanSm", Trace::HandlerName::brief);

LfibSplitDot1qVlanSm::LfibSplitDot1qVlanSm(Ptr<const LfibStatus> lfib,
                                           Ptr<const LfibDot1qVlanKeyLfibSplitInfoColl> splits,
                                           Ptr<const LfibSplitCleanup> cleanup, Ptr<const Dot1qVlanHolds::Reverse> held,
                                           Ptr<const LfibOutput> output, const Ptr<Zok::TaskScheduler>& scheduler)
    : lfib_(std::move(lfib)),
      splits_(std::move(splits)),
      cleanup_(std::move(cleanup)),
      held_(std::move(held)),
      output_(std::move(output)),
      work_(this, scheduler, "LfibSplitDot1qVlanSm",
            [this](const auto& work) { processDot1qVlanIdLfibSplit(work.dot1qVlanKey, work.vlanId, work.lfibSplit); }),
      walks_(this, scheduler, "LfibSplitDot1qVlanSm") {
  watchPairs<LfibStatus::dot1qTagToVlanCollAttr, LfibDot1qTagToVlan::dot1qTagToVlanIdAttr>(
      lfib_, [this](Key key, uint16_t tag) { handleDot1qTagToVlanId(key, tag); });
  watch<LfibDot1qVlanKeyLfibSplitInfoColl::keyAttr>(splits_, [this](const Dot1qVlanKeyLfibSplitPair& pair) {
    // For a new pair the tags to add are those of lfib_; for a removed one the tags to delete are
    // those the output still has.
    addWork(splits_->keyHas(pair) ? *lfib_ : *output_->lfib(pair.lfibSplit), pair.key(), pair.lfibSplit);
  });
  watch<LfibSplitCleanup::cleanDot1qVlanAttr>(cleanup_, [this] { handleCleanDot1qVlan(); });
  watch<Dot1qVlanHolds::Reverse::keyAttr>(held_, [this](Key key) { handleDot1qVlanKeyMbb(key); });
}

void LfibSplitDot1qVlanSm::handleInitialized() {
  TRACE_HANDLER();
  handleCleanDot1qVlan();
  for (const auto& [pair, via] : splits_->links()) addWork(*lfib_, pair.key(), pair.lfibSplit);
}

void LfibSplitDot1qVlanSm::handleDot1qTagToVlanId(Key key, uint16_t tag) {
  TRACE_HANDLER(key.value, tag);
  for (const LfibSplitType split : lfibSplitTypes)
    if (splits_->keyHas({key, split})) addWork(key, tag, split);
}

void LfibSplitDot1qVlanSm::handleDot1qVlanKeyMbb(Key key) {
  TRACE_HANDLER(key.value);
  // Only the end of a hold matters, since a hold stops nothing but deletions. Tags that are still
  // wanted are just written again.
  if (held_->keyHas(key)) return;
  for (const LfibSplitType split : lfibSplitTypes) addWork(*output_->lfib(split), key, split);
}

void LfibSplitDot1qVlanSm::handleCleanDot1qVlan() {
  TRACE_HANDLER();
  if (!cleanup_->cleanDot1qVlan()) return;
  for (const LfibSplitType split : lfibSplitTypes)
    walks_.add(output_->lfib(split)->dot1qTagToVlanColl(), [this, split](const LfibDot1qTagToVlan& entry) {
      addWork(*output_->lfib(split), entry.dot1qTagToVlanKey(), split);
    });
}

void LfibSplitDot1qVlanSm::addWork(const LfibStatus& lfib, Key key, LfibSplitType split) {
  if (const auto entry = lfib.dot1qTagToVlanColl(key))
    for (const auto& [tag, vlan] : entry->dot1qTagToVlanId()) addWork(key, tag, split);
}

void LfibSplitDot1qVlanSm::addWork(Key key, uint16_t tag, LfibSplitType split) {
  TRACE_HANDLER(key.value, tag, split);
  // The tag goes into the triad's field vlanId; the VLAN it maps to is read only when the work is
  // done.
  work_.add({key, tag, split});
}

void LfibSplitDot1qVlanSm::processDot1qVlanIdLfibSplit(Key key, uint16_t tag, LfibSplitType split) {
  TRACE_HANDLER(key.value, tag, split);
  LfibStatus& output = *output_->lfib(split);
  // This is null when the output is not to have the key or lfib_ has lost it, and both cases lead
  // to the deletion branches.
  const auto merged = splits_->keyHas({key, split}) ? lfib_->dot1qTagToVlanColl(key) : nullptr;
  if (merged && merged->dot1qTagToVlanIdHas(tag)) {
    TRACE_DECISION("Add");
    const uint16_t vlan = merged->dot1qTagToVlanId(tag);
    output.dot1qTagToVlanCollIs(key)->dot1qTagToVlanIdIs(tag, vlan);
  } else if (!cleanup_->cleanDot1qVlan()) {
    TRACE_DECISION("Cleanup disabled");
  } else if (held_->keyHas(key)) {
    TRACE_DECISION("Deletion blocked by MBB");
  } else {
    TRACE_DECISION("Delete");
    const auto entry = output.dot1qTagToVlanColl(key);
    if (!entry) return;
    entry->dot1qTagToVlanIdDel(tag);
    // With tags 100 and 200, deleting 100 leaves a count of 1 and the mapping stays; deleting 200
    // as well brings it to 0 and the mapping goes.
    if (!entry->dot1qTagToVlanIds()) output.dot1qTagToVlanCollDel(key);
  }
}

}  // namespace MplsAgent
