#pragma once
#include <map>

#include "MplsAgent/split/MbbHolds.h"
#include "platform/trace/Trace.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Gives children the splits of their parents: the routes and the vias of a via set those of the via set, a mapping of
// VLAN tags those of its vias.
//
// A parent stands in the output under {child, split} exactly while it has the child and is in the split. When a parent
// moves to another split, each child has the new split before it loses the old one.
template <class Children, class Splits, class Output>
class LfibSplitMembershipSm final : public Kiv::StateMachine {
 public:
  using Parent = typename Children::Key;
  using Child = typename Children::Value;

  // Keeps a via set in its old output until all its routes have followed it to the new one. Only RouteKeyLfibSplitSm
  // has this.
  //
  // When the split of a via set with more than kAtOnce routes changes, the routes follow in slices of the event loop,
  // and LfibSplitRouteSm writes them to the outputs in slices, too. LfibSplitViaSetSm has only one entry to write, and
  // would remove the via set from the old output long before. The routes that are still there would then lead to
  // nothing, and the hardware would drop their packets. So the via set is held meanwhile:
  //
  //   handleLfibSplit()  the split has changed: holds the via set, before LfibSplitViaSetSm runs, and queues a move
  //   beginMove()        slice by slice, handleChild() gives each route the new split, then takes the old one away;
  //                      both changes go into the queue of LfibSplitRouteSm
  //   afterWriter()      waits until LfibSplitRouteSm has written them all
  //   endMove()          if no other move of the via set is unfinished, ends the hold;
  //                      LfibSplitViaSetSm then removes the via set from the old output
  //
  // `holds` links routes with the via sets that they hold. ViaSetKeyRouteKeyMbbSm enters the held multicast routes
  // there. This hold belongs to no single route, so its key is the empty RouteKey, which has no label. When
  // ViaSetKeyRouteKeyMbbSm starts, it removes all keys that are not held routes, this one too; so it must start before
  // any via set moves.
  //
  // ViaKeyViaSetKeyMbbSm also holds the vias that a held via set has in the transit and the decapsulation output.
  struct Holding {
    Ptr<MbbHolds<Child, Parent>> holds;
    // Calls its argument when LfibSplitRouteSm has written all that is in its queue now.
    std::function<void(std::function<void()>)> afterWriter;
  };

  LfibSplitMembershipSm(Ptr<const Children> children, Ptr<const Splits> splits, Ptr<Output> output,
                        Ptr<Zok::TaskScheduler> scheduler, Holding holding = {});

 private:
  // If a parent has more children than this, they follow its split in slices: a million routes may share a via set.
  static constexpr uint32_t kAtOnce = 1000;

  // The walks over the children of a parent with more than kAtOnce. A walk gives them the splits that the parent has
  // when the walk runs. So a walk that is queued serves all changes until it begins, and none needs a walk of its own.
  struct Moves {
    uint32_t unfinished = 0;  // queued, under way, or with changes that LfibSplitRouteSm has yet to write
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
