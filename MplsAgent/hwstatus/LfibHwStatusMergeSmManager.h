#pragma once
#include "MplsAgent/hwstatus/LfibHwStatusMergeSm.h"
#include "platform/kiv/Machines.h"

// From what the hardware has programmed to what other agents and the split are told of it.
//
// The hardware reports on the transit LFIB only. For the multicast routes of the decapsulation LFIB the agent makes up
// a status of the same form: what has been complete there for 2 s is taken to be programmed.
//
//   decapsulation LFIB ─► its routes by via ─► programmable ─ 2 s ─► programmed ─► its status ─┬─► system status
//                                                               the hardware's transit status ─┘
//
// The split reads both statuses, to hold a multicast route in its old output until the new one is programmed; for that
// it is told here which vias of a route count. Except for the 2 s, and for what the LFIBs and statuses hold at the
// start, a change passes through all steps within its own notice.
namespace MplsAgent {

struct LfibHwStatuses {
  Ptr<const Mpls::LfibHwStatus> transit;
  Ptr<Mpls::LfibHwStatus> decap, system;
};

// Runs the other machines of this folder and holds the records between them. What these machines have published stays
// when they end.
class LfibHwStatusMergeSmManager final : public Kiv::StateMachine {
 public:
  LfibHwStatusMergeSmManager(const TrackedLfib& merged, const Ptr<const Mpls::LfibStatus>& decapLfibStatus,
                             const LfibHwStatuses& statuses,
                             const Ptr<LfibRouteKeyViaSetKeyViaKeyMap>& lfibRouteKeyMcastViaSetKeyDecapViaKeyMap,
                             const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  void handleInitialized() override {}

  Kiv::Machines machines_;
};

}  // namespace MplsAgent
