#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/trace/Trace.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {
using Lumo::Ptr;

// Gives children the splits of their parents, such as the routes and the vias of a via set those of the via set.
//
// A parent stands in the output under {child, split} exactly while it has the child and is in the split.
template <class Children, class Splits, class Output>
class LfibSplitMembershipSm final : public Kiv::StateMachine {
 public:
  LfibSplitMembershipSm(Ptr<const Children> children, Ptr<const Splits> splits, Ptr<Output> output,
                        Ptr<Zok::TaskScheduler> scheduler)
      : children_(std::move(children)),
        splits_(std::move(splits)),
        output_(std::move(output)),
        largeFamilies_(this, std::move(scheduler), traceModule.name()) {
    watch<typename Children::linkAttr>(children_, [this](const auto& link) { handleChild(link.key, link.value); });
    watch<typename Splits::keyAttr>(splits_, [this](const auto& pair) { handleLfibSplit(pair.key(), pair.lfibSplit); });
  }

 private:
  using Parent = typename Children::Key;
  using Child = typename Children::Value;

  // Of a larger family the children are looked at in slices: a million routes may share a via set.
  static constexpr uint32_t kAtOnce = 1000;

  // Prunes what an earlier run left, then adds what is missing.
  void handleInitialized() override {
    TRACE_HANDLER();
    for (const auto& [pair, parent] : output_->links()) processLink(parent, pair.key(), pair.lfibSplit);
    for (const auto& [parent, child] : children_->links()) handleChild(parent, child);
  }

  // Looks at the recorded splits too: one may have left the parent before its notice comes here.
  void handleChild(const Parent& parent, const Child& child) {
    TRACE_HANDLER(parent, child);
    for (LfibSplitType split : lfibSplitTypes)
      if (splits_->keyHas({parent, split}) || output_->linkHas({child, split}, parent))
        processLink(parent, child, split);
  }

  void handleLfibSplit(const Parent& parent, LfibSplitType split) {
    TRACE_HANDLER(parent, split);
    const auto children = children_->values(parent);
    if (children.size() > kAtOnce)
      largeFamilies_.add(children, [=, this](const Child& child) { processLink(parent, child, split); });
    else
      for (const Child& child : children) processLink(parent, child, split);
  }

  // Derives one link again from the inputs as they stand.
  void processLink(const Parent& parent, const Child& child, LfibSplitType split) {
    TRACE_HANDLER(parent, child, split);
    if (children_->linkHas(parent, child) && splits_->keyHas({parent, split})) {
      TRACE_DECISION("Add");
      output_->linkIs({child, split}, parent);
    } else {
      TRACE_DECISION("Delete");
      output_->linkDel({child, split}, parent);
    }
  }

  static Trace::Module traceModule;  // named as the machine
  const Ptr<const Children> children_;
  const Ptr<const Splits> splits_;
  const Ptr<Output> output_;
  Zok::WalkQueue largeFamilies_;
};

using RouteKeyLfibSplitSm =
    LfibSplitMembershipSm<LfibViaSetKeyRouteKeyInfoColl, LfibViaSetKeyLfibSplitInfoColl, LfibRouteKeyLfibSplitInfoColl>;
using ViaKeyLfibSplitSm =
    LfibSplitMembershipSm<LfibViaSetKeyViaKeyInfoColl, LfibViaSetKeyLfibSplitInfoColl, LfibViaKeyLfibSplitInfoColl>;

template <>
Trace::Module RouteKeyLfibSplitSm::traceModule;
template <>
Trace::Module ViaKeyLfibSplitSm::traceModule;

}  // namespace MplsAgent
