#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/status/ApiStatus.h"

namespace MplsAgent {

// Says in each entry of a label source's forwarding information whether packets of the FEC may carry an entropy label:
// some next router has sent a label for the FEC, and all that have take one. FecForwardingInfoSm, which keeps the
// entries, is set up before this machine.
class EntropyLabelSm final : public Kiv::StateMachine {
 public:
  EntropyLabelSm(Ptr<const FecConfigMap> fecConfigMap, Ptr<const Mpls::LabelBindingTableColl> peerLabelBindingTables,
                 Ptr<Mpls::ExtraForwardingInfo> extraForwardingInfo);

 private:
  using Fec = Mpls::FwdEqvClass;

  void handleInitialized() override;
  void processEntropyLabel(const Fec& fec);
  bool downstreamElc(const FecConfig& fecConfig) const;

  const Ptr<const FecConfigMap> fecConfigMap_;
  const Ptr<const Mpls::LabelBindingTableColl> peerLabelBindingTables_;
  const Ptr<Mpls::ExtraForwardingInfo> extraForwardingInfo_;
};

}  // namespace MplsAgent
