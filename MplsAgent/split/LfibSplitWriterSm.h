#pragma once
#include "MplsAgent/split/MbbHolds.h"
#include "platform/trace/Trace.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Copies entries of one kind, unchanged, from the merged LFIB to the outputs of their splits.
//
// An output loses an entry that no longer belongs there as soon as it may be cleaned up and is not held. Until then
// it stays: the hardware may still forward by it. An entry that moves is in its new output before it leaves the old
// one.
template <class Kind>
class LfibSplitWriterSm final : public Kiv::StateMachine {
 public:
  using Key = typename Kind::Key;
  using Splits = typename Kind::Splits;
  using Held = typename Kind::Held;
  using Pair = typename Splits::keyAttr::Key;

  LfibSplitWriterSm(Ptr<const Mpls::LfibStatus> lfib, Ptr<const Splits> splits, Ptr<const LfibSplitCleanup> cleanup,
                    Ptr<const Held> held, Ptr<const LfibOutput> output, const Ptr<Zok::TaskScheduler>& scheduler);

  // Calls `done` when all changes that are in the queue now have been written to the outputs. It doesn't wait for those
  // that join the queue later.
  void afterQueuedWork(std::function<void()> done);

 private:
  void handleInitialized() override;
  void handleEntry(const Key& key);
  void handleMbb(const Key& key);
  void handleClean();
  bool addWork(const Pair& pair);
  void process(const Pair& pair);
  template <class Table>
  bool copy(const Pair& pair);
  void handleWorkDone();

  static Trace::Module traceModule;
  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<const Splits> splits_;
  const Ptr<const LfibSplitCleanup> cleanup_;
  const Ptr<const Held> held_;
  const Ptr<const LfibOutput> output_;
  Zok::ReviewQueue<Pair> work_;
  // Entries whose turn for their old output may come long before that for the new one: their splits have changed while
  // they waited in work_, or handleClean() has met them. At their next turn they are written to all their outputs.
  Kiv::Set<Key> moved_;
  Zok::WalkQueue walks_;
  uint64_t workDone_ = 0;
  std::deque<std::pair<uint64_t, std::function<void()>>> waiters_;  // each with the workDone_ that it waits for
};

// What the writer must know of a kind of entries: where they lie in an LFIB, which records have their splits and holds,
// which flag says that they may be cleaned up, and which entries count as absent.

struct LfibSplitRoutes {
  static constexpr char name[] = "LfibSplitRouteSm";
  using Key = Mpls::RouteKey;
  using Splits = LfibRouteKeyLfibSplitInfoColl;
  using Held = RouteSplits;
  using cleanAttr = LfibSplitCleanup::cleanRoutesAttr;
  static void tables(auto f) { f.template operator()<Mpls::LfibStatus::lfibRouteAttr>(); }
  static bool table(const Key&, auto f) { return tables(f), true; }
  static bool isEmpty(const Mpls::LfibRoute&) { return false; }
};

struct LfibSplitViaSets {
  static constexpr char name[] = "LfibSplitViaSetSm";
  using Key = Mpls::LfibViaSetKey;
  using Splits = LfibViaSetKeyLfibSplitInfoColl;
  using Held = ViaSetHolds::Reverse;
  using cleanAttr = LfibSplitCleanup::cleanViaSetsAttr;
  static void tables(auto f) { f.template operator()<Mpls::LfibStatus::viaSetAttr>(); }
  static bool table(const Key&, auto f) { return tables(f), true; }
  static bool isEmpty(const Mpls::LfibViaSet& viaSet) { return !viaSet.viaKeys() && !viaSet.backupViaKeys(); }
};

struct LfibSplitVias {
  static constexpr char name[] = "LfibSplitViaSm";
  using Key = Mpls::LfibViaKey;
  using Splits = LfibViaKeyLfibSplitInfoColl;
  using Held = ViaHolds::Reverse;
  using cleanAttr = LfibSplitCleanup::cleanViasAttr;
  static void tables(auto f) { Mpls::LfibStatus::viaTables(f); }
  static bool table(const Key& key, auto f) { return Mpls::LfibStatus::viaTable(key.viaType, f); }
  static bool isEmpty(const auto&) { return false; }
};

using LfibSplitRouteSm = LfibSplitWriterSm<LfibSplitRoutes>;
using LfibSplitViaSetSm = LfibSplitWriterSm<LfibSplitViaSets>;
using LfibSplitViaSm = LfibSplitWriterSm<LfibSplitVias>;

}  // namespace MplsAgent
