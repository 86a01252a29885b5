#pragma once
#include <set>

#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/Source.h"
#include "platform/zok/TaskScheduler.h"
#include "platform/zonet/MplsLabel.h"

namespace MplsAgent {

// The FECs of a label source that wait for an input label because another FEC has it.
//
// The operator gets one log message when conflicts last, however many there are, and one when none is left.
class LabelConflicts {
 public:
  using Fec = Mpls::FwdEqvClass;

  // isSettled() is false while work is under way that may end a conflict. Until it is true, no conflict is logged.
  LabelConflicts(Kiv::StateMachine* owner, Mpls::LFib::Source source, Ptr<Zok::TaskScheduler> scheduler,
                 std::function<bool()> isSettled);

  void conflictFecIs(Zonet::MplsLabel label, const Fec& fec);
  void conflictFecDel(Zonet::MplsLabel label, const Fec& fec);
  // The lowest FEC that waits for the label, whenever it began to wait; the empty FEC when none waits.
  Fec firstConflictFec(Zonet::MplsLabel label) const {
    const auto first = conflictFec_.lower_bound({label, Fec()});
    return first != conflictFec_.end() && first->first == label ? first->second : Fec();
  }

 private:
  void handleConflictLogTimer();
  void persistentConflictIs(bool persistent);

  const Mpls::LFib::Source source_;
  const std::function<bool()> isSettled_;
  std::set<std::pair<Zonet::MplsLabel, Fec>> conflictFec_;
  bool persistentConflict_ = false;
  Zok::TimerTask conflictLogTimer_;
};

}  // namespace MplsAgent
