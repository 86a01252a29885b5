#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Keeps a FecForwardingInfo for each FEC of a label source, which EntropyLabelSm fills. The entries stay when the
// machine ends.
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
