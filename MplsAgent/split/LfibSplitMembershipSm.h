#pragma once
#include <map>

#include "MplsAgent/split/MbbHolds.h"
#include "platform/trace/Trace.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Gives children the splits of their parents: the routes and the vias of a via set those of the via set, a mapping of
// VLAN tags those of its vias.
//
// A parent stands in the output under {child, split} exactly while it has the child and is in the split. A child
// moves in one step: it has its new split before it loses the old one.
template <class Children, class Splits, class Output>
class LfibSplitMembershipSm final : public Kiv::StateMachine {
 public:
  using Parent = typename Children::Key;
  using Child = typename Children::Value;

  // A parent whose children follow in slices is held, in the name of no child, until the last of them has left the old
  // output. afterWriter(f) calls f when the children's writer has done all that it has been given so far.
  struct Holding {
    Ptr<MbbHolds<Child, Parent>> holds;
    std::function<void(std::function<void()>)> afterWriter;
  };

  LfibSplitMembershipSm(Ptr<const Children> children, Ptr<const Splits> splits, Ptr<Output> output,
                        Ptr<Zok::TaskScheduler> scheduler, Holding holding = {});

 private:
  // Of a larger family the children are looked at in slices: a million routes may share a via set.
  static constexpr uint32_t kAtOnce = 1000;

  // Those of one large family. One that has not begun serves all changes of the split until then.
  struct Moves {
    uint32_t unfinished = 0;
    bool oneWaits = false;
  };

  void handleInitialized() override;
  void handleChild(const Parent& parent, const Child& child);
  void handleLfibSplit(const Parent& parent, LfibSplitType split);
  void beginMove(const Parent& parent);
  void endMove(const Parent& parent);
  void processLink(const Parent& parent, const Child& child, LfibSplitType split);

  static Trace::Module traceModule;
  const Ptr<const Children> children_;
  const Ptr<const Splits> splits_;
  const Ptr<Output> output_;
  const Holding holding_;
  std::map<Parent, Moves> moves_;
  Zok::WalkQueue largeFamilies_;
};

using RouteKeyLfibSplitSm =
    LfibSplitMembershipSm<LfibViaSetKeyRouteKeyInfoColl, LfibViaSetKeyLfibSplitInfoColl, LfibRouteKeyLfibSplitInfoColl>;
using ViaKeyLfibSplitSm =
    LfibSplitMembershipSm<LfibViaSetKeyViaKeyInfoColl, LfibViaSetKeyLfibSplitInfoColl, LfibViaKeyLfibSplitInfoColl>;
using Dot1qVlanKeyLfibSplitSm = LfibSplitMembershipSm<LfibViaKeyDot1qVlanKeyInfoColl, LfibViaKeyLfibSplitInfoColl,
                                                      LfibDot1qVlanKeyLfibSplitInfoColl>;

}  // namespace MplsAgent
