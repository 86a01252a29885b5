#pragma once
#include <set>

#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatus.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/zok/Backlog.h"

namespace MplsAgent {

// Takes a triple to be programmed 2 s after it has become programmable, and no longer the moment it ceases to be.
//
// `firstPass` is empty when all triples have been found that the LFIB held at the start. When none of those waits any
// more, the initial sync is complete.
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
  // The triples that wait, in the order in which they are due, and when each is.
  std::set<std::pair<Kiv::Seconds, Triple>> waiting_;
  Kiv::Map<Triple, Kiv::Seconds> dueTimes_;
  Kiv::Seconds initialSyncCompleteTime_ = Kiv::kNever;  // when the last triple of the first pass is due
  Zok::TimerTask timer_;
};

}  // namespace MplsAgent
