#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// The mapping of VLAN tags that a via of the LFIB names. None for a via that is absent or not VLAN-aware.
Mpls::LfibDot1qTagToVlanKey lfibStatusDot1qTagToVlanKey(const Mpls::LfibStatus& lfib, const Mpls::LfibViaKey& via);

// Calls f<Table>() for the tables of VLAN-aware vias.
void vlanAwareViaTables(auto f) {
  f.template operator()<Mpls::LfibStatus::evpnVlanAwareViaAttr>();
  f.template operator()<Mpls::LfibStatus::evpnVlanAwareFloodViaAttr>();
}

// Keeps, for each VLAN-aware via of an LFIB, the mapping of VLAN tags that it names.
class ViaKeyDot1qVlanKeySm final : public Kiv::StateMachine {
 public:
  ViaKeyDot1qVlanKeySm(Ptr<const Mpls::LfibStatus> lfib, Ptr<LfibViaKeyDot1qVlanKeyInfoColl> output);

 private:
  void handleInitialized() override;
  void processVia(const Mpls::LfibViaKey& via);
  void processViaKeyDot1qVlanKey(const Mpls::LfibViaKey& via, Mpls::LfibDot1qTagToVlanKey key);

  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<LfibViaKeyDot1qVlanKeyInfoColl> output_;
};

}  // namespace MplsAgent
