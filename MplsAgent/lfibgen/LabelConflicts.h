#pragma once
#include <set>

#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/Source.h"
#include "platform/zok/TaskScheduler.h"
#include "platform/zonet/MplsLabel.h"

namespace MplsAgent {

// The FECs of a label source that wait for an input label because another one has it.
//
// The operator is told of conflicts that last, once for all of them, and once when none is left.
class LabelConflicts {
 public:
  using Fec = Mpls::FwdEqvClass;

  // isSettled() says whether no work is under way that may end a conflict.
  LabelConflicts(Kiv::StateMachine* owner, Mpls::LFib::Source source, Lumo::Ptr<Zok::TaskScheduler> scheduler,
                 std::function<bool()> isSettled);

  void conflictFecIs(Zonet::MplsLabel label, const Fec& fec);
  void conflictFecDel(Zonet::MplsLabel label, const Fec& fec);
  // Calls f(fec) for each FEC that waits for the label; f must not change who waits.
  template <class F>
  void conflictFec(Zonet::MplsLabel label, F f) const {
    for (auto it = conflictFec_.lower_bound({label, Fec()}); it != conflictFec_.end() && it->first == label; ++it)
      f(it->second);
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
