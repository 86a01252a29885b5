#pragma once
#include "MplsAgent/sources/FecConfigNexthopStatus.h"
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// Writes the next hops and the metric of each FEC: what the primary resolver says when it knows a next hop, else what
// the secondary one says. FecConfigSm adds and removes the FecConfigs. When this machine ends, their next hops stay.
class FecConfigRouteSelectorSm final : public Kiv::StateMachine {
 public:
  // `primary` and `secondary` must not change inside a notice of outFecConfigMap.
  FecConfigRouteSelectorSm(Ptr<const FecConfigNexthopStatusMap> primary, Ptr<const FecConfigNexthopStatusMap> secondary,
                           Ptr<FecConfigMap> outFecConfigMap);

 private:
  void handleInitialized() override;
  void processFec(const Mpls::FwdEqvClass& fec);

  const Ptr<const FecConfigNexthopStatusMap> primary_, secondary_;
  const Ptr<FecConfigMap> outFecConfigMap_;
};

}  // namespace MplsAgent
