#pragma once
#include "MplsAgent/state/LabelBindings.h"
#include "platform/kiv/Machines.h"
#include "platform/mpls/commonlib/CommonLibConsumerSm.h"

// What the label sources take from BGP. Its bindings are imported here; its next hops come as via sets, which
// LfibL3ViaSetInfoSm writes into the FecConfigs of each source that leads to BGP's peers.
namespace MplsAgent {

// Fills the tables of BGP labeled unicast. BGP publishes the bindings of its peers in two tables, and may move a
// binding from one to the other. Of the second, bgpLuPeerCommonLibLabelBindingTable, only the peers' bindings are read.
class BgpLuMplsLibSmManager final : public Kiv::StateMachine {
 public:
  BgpLuMplsLibSmManager(LabelBindings bindings,
                        Ptr<const CommonLibMemtab::LabelBindingTable> bgpLuCommonLibLabelBindingTable,
                        Ptr<const CommonLibMemtab::LabelBindingTable> bgpLuPeerCommonLibLabelBindingTable,
                        Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;

  const LabelBindings bindings_;
  const Ptr<const CommonLibMemtab::LabelBindingTable> shared_, sharedOfPeers_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  Kiv::Machines machines_;
};

// BGP link state has bindings, but no table of the routers behind next hops. So its labels can only be popped, and the
// packets looked up.
using BgpLsMplsLibSmManager = CommonLibMemtab::CommonLibConsumerSm;

}  // namespace MplsAgent
