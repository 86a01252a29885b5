#pragma once
#include "MplsAgent/sources/LdpMplsLibSm.h"
#include "MplsAgent/state/LabelBindings.h"
#include "platform/kiv/Slot.h"
#include "platform/mpls/commonlib/CommonLibConsumerSm.h"
#include "platform/zok/TaskScheduler.h"

// What a label source takes from its protocol and from next-hop resolvers.
//
// For LDP, LdpMplsLibSmManager brings in the label bindings, its own and those of its peers, and the interface
// addresses of the peers. They arrive in LDP's LabelBindings. LdpLfibGenConfigSm adds whether LDP
// uses entropy labels.
//
// The bindings decide for which FECs the source has a FecConfig. Each new one wakes LdpLfibNexthopSmManager, which asks
// for the way to the FEC, and writes the next hops that it gets into the FecConfig. This takes some turns of the event
// loop: answers that change go into a queue. So does the import of the bindings that are there when it begins. All else
// happens inside the change that causes it.

namespace MplsAgent {

// Fills the tables of LDP while LDP says, for the default VRF, where its peers are. Afterwards their
// addresses are forgotten; the bindings stay as they are.
class LdpMplsLibSmManager final : public Kiv::StateMachine {
 public:
  LdpMplsLibSmManager(Ptr<const Ldp::LdpStatusColl> ldpStatusColl, LabelBindings bindings,
                      Ptr<const CommonLibMemtab::LabelBindingTable> ldpCommonLibLabelBindingTable,
                      Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;
  void handleDelete() override;
  void handleLdpGrStatus(const L3::VrfName& vrfName);
  void handleLdpGrStatus();
  void stopImport();

  const Ptr<const Ldp::LdpStatusColl> ldpStatusColl_;
  const LabelBindings bindings_;
  const Ptr<const CommonLibMemtab::LabelBindingTable> ldpCommonLibLabelBindingTable_;

  Kiv::Slot<CommonLibMemtab::CommonLibConsumerSm, Kiv::Replace::buildFirst,
            Ptr<const CommonLibMemtab::LabelBindingTable>, Ptr<Mpls::LabelBindingTable>,
            Ptr<Mpls::LabelBindingTableColl>, Ptr<Zok::TaskScheduler>>
      ldpCommonLibConsumerSm_;
  Kiv::Slot<LdpMplsLibSm, Kiv::Replace::buildFirst, Ptr<const Ldp::LdpIdIntfIpMappingTable>,
            Ptr<Mpls::IntfIpToRouterIdMappingTable>>
      ldpLibSm_;
  // Exchanges the machines in a turn of its own, when none is at work: that one would go on beside its successor.
  Zok::WorkTask task_;
};

}  // namespace MplsAgent
