#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Keeps an entry of a label source's forwarding information for each FEC of the source. The entries outlive the
// machine; others say something in them.
class FecForwardingInfoSm final : public Kiv::StateMachine {
 public:
  FecForwardingInfoSm(Ptr<const FecConfigMap> fecConfigMap, Ptr<Mpls::ExtraForwardingInfo> extraForwardingInfo,
                      Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;
  void handleFecConfig(const Mpls::FwdEqvClass& fec);

  const Ptr<const FecConfigMap> fecConfigMap_;
  const Ptr<Mpls::ExtraForwardingInfo> extraForwardingInfo_;
  Zok::WalkQueue formerEntries_;
};

}  // namespace MplsAgent
