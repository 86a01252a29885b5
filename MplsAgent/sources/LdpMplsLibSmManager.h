#pragma once
#include "MplsAgent/sources/LdpMplsLibSm.h"
#include "MplsAgent/state/LabelBindings.h"
#include "platform/kiv/Slot.h"
#include "platform/mpls/commonlib/CommonLibConsumerSm.h"
#include "platform/zok/TaskScheduler.h"

// What a label source takes from its protocol and from next-hop resolvers.
//
// For LDP, LdpMplsLibSmManager copies into LDP's LabelBindings the labels that this router and its peers have given
// out, and the interface addresses of the peers. LdpLfibGenConfigSm adds whether LDP uses entropy labels.
//
// The bindings decide for which FECs the source has a FecConfig. Each new FecConfig wakes LdpLfibNexthopSmManager,
// which asks the next-hop resolvers for the FEC's address, and writes the next hops of their answers into the
// FecConfig. This takes some turns of the event loop, as a changed answer goes into a queue first. The import of the
// bindings begins in a turn of its own once the peers' addresses are published, and copies in slices what is there.
// From then on it copies each change inside the change's notice. It ends in a turn of its own, too, when the addresses
// are withdrawn.

namespace MplsAgent {

// Fills LDP's LabelBindings while LDP publishes the interface addresses of its peers in the default VRF
// (LdpGrStatus::mappingTable). When that table goes, the addresses are removed, but the bindings stay as they are.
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
  // Runs handleLdpGrStatus(), which may replace the two machines, in a turn of its own. A machine that was replaced
  // during one of its own reactions would finish that reaction, and write into the tables beside its successor.
  Zok::WorkTask task_;
};

}  // namespace MplsAgent
