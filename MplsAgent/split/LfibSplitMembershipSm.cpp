/*
 * Each output link is derived anew from two inputs: the children of a parent and the splits of a
 * parent. A notice from either input leads to handleChild(), and processLink() makes each single
 * change. Up to kAtOnce children are done within the notice, more of them by a walk in
 * largeFamilies_, while moves_ counts what is unfinished. As the outcome depends only on the
 * inputs as they stand, a notice may come late, twice or nested in another.
 */
#include "MplsAgent/split/LfibSplitMembershipSm.h"

namespace MplsAgent {

template <class Children, class Splits, class Output>
LfibSplitMembershipSm<Children, Splits, Output>::LfibSplitMembershipSm(Ptr<const Children> children,
                                                                       Ptr<const Splits> splits, Ptr<Output> output,
                                                                       Ptr<Zok::TaskScheduler> scheduler,
                                                                       Holding holding)
    : children_(std::move(children)),
      splits_(std::move(splits)),
      output_(std::move(output)),
      holding_(std::move(holding)),
      largeFamilies_(this, std::move(scheduler), traceModule.name()) {
  watch<typename Children::linkAttr>(children_, [this](const auto& link) { handleChild(link.key, link.value); });
  watch<typename Splits::keyAttr>(splits_, [this](const auto& pair) { handleLfibSplit(pair.key(), pair.lfibSplit); });
}

// Removes the links in output_ that no longer hold, then adds what is missing.
template <class Children, class Splits, class Output>
void LfibSplitMembershipSm<Children, Splits, Output>::handleInitialized() {
  TRACE_HANDLER();
  // No notice comes for a link that an earlier machine left and whose parent has changed since, so
  // it must be checked here.
  for (const auto& [pair, parent] : output_->links()) processLink(parent, pair.key(), pair.lfibSplit);
  for (const auto& [parent, child] : children_->links()) handleChild(parent, child);
}

// Adds the child to the parent's present splits, then takes it out of those that the parent has left. splits_ no longer
// has these, so they are found in output_.
template <class Children, class Splits, class Output>
void LfibSplitMembershipSm<Children, Splits, Output>::handleChild(const Parent& parent, const Child& child) {
  TRACE_HANDLER(parent, child);
  // A route whose via set went from decap to transit gets {route, transit} here and loses {route,
  // decap} below. If the link to the parent is gone, both loops delete.
  for (LfibSplitType split : lfibSplitTypes)
    if (splits_->keyHas({parent, split})) processLink(parent, child, split);
  for (LfibSplitType split : lfibSplitTypes)
    if (output_->linkHas({child, split}, parent) && !splits_->keyHas({parent, split}))
      processLink(parent, child, split);
}

template <class Children, class Splits, class Output>
void LfibSplitMembershipSm<Children, Splits, Output>::handleLfibSplit(const Parent& parent, LfibSplitType split) {
  const auto children = children_->values(parent);
  if (!children.size()) return;
  TRACE_HANDLER(parent, split);
  // The split serves only the trace, for handleChild() looks at all of them. 1000 children are
  // done here, 1001 by a walk.
  if (children.size() <= kAtOnce) {
    for (const Child& child : children) handleChild(parent, child);
    return;
  }
  Moves& moves = moves_[parent];
  // Three changes before the walk begins make one move. A change after beginMove() makes a second,
  // and unfinished is then 2.
  if (std::exchange(moves.oneWaits, true)) return;
  ++moves.unfinished;
  if (holding_.holds) holding_.holds->linkIs({}, parent);
  largeFamilies_.then([this, parent] { beginMove(parent); });
}

template <class Children, class Splits, class Output>
void LfibSplitMembershipSm<Children, Splits, Output>::beginMove(const Parent& parent) {
  // This must come before the walk: children already walked have the splits of that moment, so a
  // later change needs a walk of its own.
  moves_[parent].oneWaits = false;
  const auto end = [this, parent] { endMove(parent); };
  largeFamilies_.add(
      children_->values(parent), [this, parent](const Child& child) { handleChild(parent, child); },
      [this, end] { holding_.holds ? holding_.afterWriter(end) : end(); });
}

template <class Children, class Splits, class Output>
void LfibSplitMembershipSm<Children, Splits, Output>::endMove(const Parent& parent) {
  // A waiting walk is counted here too, so erasing at 0 cannot lose its oneWaits.
  if (--moves_[parent].unfinished) return;
  moves_.erase(parent);
  if (holding_.holds) holding_.holds->linkDel({}, parent);
}

// Derives one link again from the inputs as they stand.
template <class Children, class Splits, class Output>
void LfibSplitMembershipSm<Children, Splits, Output>::processLink(const Parent& parent, const Child& child,
                                                                  LfibSplitType split) {
  TRACE_HANDLER(parent, child, split);
  // Both are asked again because a child may have left the parent since the walk took its list.
  if (children_->linkHas(parent, child) && splits_->keyHas({parent, split})) {
    TRACE_DECISION("Add");
    // The parent is the value, so a via of two via sets in transit has two links under {via,
    // transit} and stays there until both are gone.
    output_->linkIs({child, split}, parent);
  } else {
    TRACE_DECISION("Delete");
    output_->linkDel({child, split}, parent);
  }
}

template <>
Trace::Module RouteKeyLfibSplitSm::traceModule("RouteKeyLfibSplitSm", Trace::HandlerName::brief);
template <>
Trace::Module ViaKeyLfibSplitSm::traceModule("ViaKeyLfibSplitSm", Trace::HandlerName::brief);
template <>
Trace::Module Dot1qVlanKeyLfibSplitSm::traceModule("Dot1qVlanKeyLfibSplitSm", Trace::HandlerName::brief);

// The member bodies are in this .cpp, so each combination used elsewhere must be instantiated
// here, after its traceModule is specialized.
template class LfibSplitMembershipSm<LfibViaSetKeyRouteKeyInfoColl, LfibViaSetKeyLfibSplitInfoColl,
                                     LfibRouteKeyLfibSplitInfoColl>;
template class LfibSplitMembershipSm<LfibViaSetKeyViaKeyInfoColl, LfibViaSetKeyLfibSplitInfoColl,
                                     LfibViaKeyLfibSplitInfoColl>;
template class LfibSplitMembershipSm<LfibViaKeyDot1qVlanKeyInfoColl, LfibViaKeyLfibSplitInfoColl,
                                     LfibDot1qVlanKeyLfibSplitInfoColl>;

}  // namespace MplsAgent
