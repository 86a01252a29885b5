#pragma once
#include <set>

#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatus.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/zok/Backlog.h"

namespace MplsAgent {

// Counts a triple as programmed from 2 s after it has come into `programmable` until it leaves that.
//
// `firstPass` becomes empty when all triples that the decapsulation LFIB held at the start are in `programmable`. The
// initial sync is complete when none of these waits for its 2 s any more.
class LfibDecapProgrammedSm final : public Kiv::StateMachine {
 public:
  static constexpr Kiv::Seconds defaultDecapProgrammingDelay = 2.0;

  LfibDecapProgrammedSm(Ptr<const LfibRouteKeyViaSetKeyViaKeyColl> programmable, Ptr<const Zok::Backlog> firstPass,
                        Ptr<LfibDecapProgrammedStatus> decapProgrammedStatus, Ptr<Zok::TaskScheduler> scheduler);

 private:
  using Triple = LfibRouteKeyViaSetKeyViaKey;

  void handleInitialized() override;
  void handleFirstPass();
  void handleRouteKeyViaSetKeyViaKey(const Triple& triple);
  void handleDecapProgrammingTimerTask();
  void scheduleDecapProgrammingTimerTask();
  void stopWaiting(const Triple& triple);
  Kiv::Seconds now() const { return timer_.taskScheduler()->currentTime(); }

  const Ptr<const LfibRouteKeyViaSetKeyViaKeyColl> programmable_;
  const Ptr<const Zok::Backlog> firstPass_;
  const Ptr<LfibDecapProgrammedStatus> decapProgrammedStatus_;
  // The triples that wait for their 2 s, in the order in which they are due, and the time at which each is due.
  std::set<std::pair<Kiv::Seconds, Triple>> waiting_;
  Kiv::Map<Triple, Kiv::Seconds> dueTimes_;
  Kiv::Seconds initialSyncCompleteTime_ = Kiv::kNever;  // by then all triples of the first pass are due
  Zok::TimerTask timer_;
};

}  // namespace MplsAgent
