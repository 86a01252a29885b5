#pragma once
#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatus.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Writes the status of the decapsulation LFIB as hardware would: an entry for each route and each multicast via that
// has a programmed triple. Until the initial sync is complete nothing is deleted, so what an earlier run has reported
// and still holds is never taken back.
class LfibMockDecapLfibHwStatusSm final : public Kiv::StateMachine {
 public:
  LfibMockDecapLfibHwStatusSm(Ptr<const LfibDecapProgrammedStatus> decapProgrammedStatus,
                              Ptr<Mpls::LfibHwStatus> decapLfibHwStatus, Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;
  void handleProgrammedRouteKey(const Mpls::RouteKey& key);
  void handleProgrammedViaSetKeyViaKey(const LfibViaSetKeyViaKey& key);
  void maybeClearStaleOutput();
  template <class Table>
  void update(const typename Table::Before& entry, bool programmed);

  const Ptr<const LfibDecapProgrammedStatus> decapProgrammedStatus_;
  const Ptr<Mpls::LfibHwStatus> decapLfibHwStatus_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
