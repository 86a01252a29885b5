#pragma once
#include <map>

#include "MplsAgent/state/PeerBindingTableRequests.h"
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/sr/Status.h"

namespace MplsAgent {

// Requests the labels of every neighbour of an IGP: each next hop in the IGP's next-hop table is a requester of the
// router behind it. The table may come late, be replaced or go.
class SrFibViaRequestSm final : public Kiv::StateMachine {
 public:
  SrFibViaRequestSm(Ptr<const Mpls::SegmentRouting::Status> corestoreStatus,
                    Ptr<PeerBindingTableRequests> bindingTableRequests)
      : corestoreStatus_(std::move(corestoreStatus)), bindingTableRequests_(std::move(bindingTableRequests)) {}

 private:
  void handleInitialized() override;
  void handleFibVia(const Mpls::FibVia& via);

  const Ptr<const Mpls::SegmentRouting::Status> corestoreStatus_;
  const Ptr<PeerBindingTableRequests> bindingTableRequests_;
  // Under which router each next hop is registered.
  std::map<Mpls::FibVia, Mpls::RouterId> fibViaToIdCache_;
};

}  // namespace MplsAgent
