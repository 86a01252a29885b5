/*
 * Copies entries from the merged LFIB to the output of each split they belong to, and removes them
 * from outputs where they don't. Changes in the LFIB, the splits and the holds become pairs of key
 * and split in work_, and process() settles one pair at a time by the state at that moment.
 * handleClean() walks the outputs themselves and calls process() directly. A key marked in moved_
 * by either path is written to all its outputs before a copy is removed.
 */
#include "MplsAgent/split/LfibSplitWriterSm.h"

namespace MplsAgent {

template <class Kind>
Trace::Module LfibSplitWriterSm<Kind>::traceModule(Kind::name, Trace::HandlerName::brief);

template <class Kind>
LfibSplitWriterSm<Kind>::LfibSplitWriterSm(Ptr<const Mpls::LfibStatus> lfib, Ptr<const Splits> splits,
                                           Ptr<const LfibSplitCleanup> cleanup, Ptr<const Held> held,
                                           Ptr<const LfibOutput> output, const Ptr<Zok::TaskScheduler>& scheduler)
    : lfib_(std::move(lfib)),
      splits_(std::move(splits)),
      cleanup_(std::move(cleanup)),
      held_(std::move(held)),
      output_(std::move(output)),
      work_(this, scheduler, Kind::name,
            [this](const Pair& pair) {
              process(pair);
              handleWorkDone();
            }),
      walks_(this, scheduler, Kind::name) {
  Kind::tables([this]<class Table>() { watch<Table>(lfib_, [this](const Key& key) { handleEntry(key); }); });
  watch<typename Splits::keyAttr>(splits_, [this](const Pair& pair) {
    // Suppose a key moves from transit to decap while its transit pair already waits. That pair
    // may come up long before the decap pair, so the mark makes its turn write decap before it
    // deletes from transit.
    if (!addWork(pair)) moved_.add({pair.key()});
  });
  watch<typename Kind::cleanAttr>(cleanup_, [this] { handleClean(); });
  watch<typename Held::keyAttr>(held_, [this](const Key& key) { handleMbb(key); });
}

template <class Kind>
void LfibSplitWriterSm<Kind>::handleInitialized() {
  TRACE_HANDLER();
  handleClean();
  Kind::tables([this]<class Table>() {
    walks_.add(Table::of(*lfib_), [this](const auto& entry) { handleEntry(entry.key()); });
  });
}

template <class Kind>
void LfibSplitWriterSm<Kind>::handleEntry(const Key& key) {
  TRACE_HANDLER(key);
  for (LfibSplitType split : lfibSplitTypes)
    if (splits_->keyHas({key, split})) addWork({key, split});
}

template <class Kind>
void LfibSplitWriterSm<Kind>::handleMbb(const Key& key) {
  TRACE_HANDLER(key);
  if (held_->keyHas(key)) return;
  // The copies to remove are in outputs where the entry no longer belongs, so the splits are
  // queued without asking splits_, unlike in handleEntry().
  for (LfibSplitType split : lfibSplitTypes) addWork({key, split});
}

// Once entries may be removed from the outputs, looks again at each one there, and removes what no longer belongs.
template <class Kind>
void LfibSplitWriterSm<Kind>::handleClean() {
  TRACE_HANDLER();
  if (!Kind::cleanAttr::get(*cleanup_)) return;
  for (LfibSplitType split : lfibSplitTypes)
    Kind::tables([&]<class Table>() {
      walks_.add(Table::of(*output_->lfib(split)), [this, split](const auto& entry) {
        if (!splits_->keyHas({entry.key(), split})) moved_.add({entry.key()});
        process({entry.key(), split});
      });
    });
}

template <class Kind>
bool LfibSplitWriterSm<Kind>::addWork(const Pair& pair) {
  TRACE_HANDLER(pair.key(), pair.lfibSplit);
  return work_.add(pair);
}

template <class Kind>
void LfibSplitWriterSm<Kind>::process(const Pair& pair) {
  TRACE_HANDLER(pair.key(), pair.lfibSplit);
  const bool moved = moved_.size() && moved_.take(pair.key());
  const bool known = Kind::table(pair.key(), [&]<class Table>() {
    if (moved)
      for (const LfibSplitType split : lfibSplitTypes) copy<Table>({pair.key(), split});
    if (copy<Table>(pair)) return;
    if (!Kind::cleanAttr::get(*cleanup_)) {
      TRACE_DECISION("Cleanup disabled");
      return;
    }
    // The new output gets the entry before this one loses it. Once it is there, it may be held here.
    if (const Pair* next = work_.next(); next && next->key() == pair.key()) copy<Table>(Pair(*next));
    // A copy that stays because of a hold is looked at again when handleMbb() sees the hold end.
    if (held_->keyHas(pair.key())) {
      TRACE_DECISION("Deletion blocked by MBB");
    } else {
      TRACE_DECISION("Delete");
      Table::del(*output_->lfib(pair.lfibSplit), pair.key());
    }
  });
  if (!known) TRACE_AT(1, "Unhandled via type {}", pair.key());
}

// Returns whether the entry belongs to the output of the split, which then has it.
template <class Kind>
template <class Table>
bool LfibSplitWriterSm<Kind>::copy(const Pair& pair) {
  // A pair that is not in splits_ yields no entry, and an empty via set counts as absent, so
  // process() goes on to remove either.
  const auto* entry = splits_->keyHas(pair) ? Table::read(*lfib_, pair.key()) : nullptr;
  if (!entry || Kind::isEmpty(*entry)) return false;
  TRACE_DECISION("Add");
  Table::is(*output_->lfib(pair.lfibSplit), *entry);
  return true;
}

template <class Kind>
void LfibSplitWriterSm<Kind>::afterQueuedWork(std::function<void()> done) {
  if (!work_.pending()) return done();
  // With 5 items done and 3 pending, the callback waits until workDone_ reaches 8, however many
  // items join later.
  waiters_.emplace_back(workDone_ + work_.pending(), std::move(done));
}

template <class Kind>
void LfibSplitWriterSm<Kind>::handleWorkDone() {
  ++workDone_;
  while (!waiters_.empty() && waiters_.front().first <= workDone_) {
    // The waiter is taken out before its callback runs, so a callback that calls afterQueuedWork()
    // finds waiters_ without it.
    const auto done = std::move(waiters_.front().second);
    waiters_.pop_front();
    done();
  }
}

// The member definitions are in this .cpp, so other files can link only with the kinds
// instantiated here.
template class LfibSplitWriterSm<LfibSplitRoutes>;
template class LfibSplitWriterSm<LfibSplitViaSets>;
template class LfibSplitWriterSm<LfibSplitVias>;

}  // namespace MplsAgent
