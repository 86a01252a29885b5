#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/status/ApiStatus.h"

namespace MplsAgent {

// Sets downstreamElc in each FecForwardingInfo of a label source: whether packets of the FEC may carry an entropy
// label. They may when at least one next LSR has sent a label for the FEC, and each LSR that has sent one takes entropy
// labels. FecForwardingInfoSm makes the entries; it is set up before this machine, so that it hears of a new FEC first.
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
