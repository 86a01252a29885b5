#pragma once
#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatus.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Writes the status of the decapsulation LFIB as hardware would: an entry for each route and each multicast via that
// has a programmed triple. It deletes nothing until the initial sync is complete. So an entry of an earlier run stays
// in place if its route is still there.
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
