#pragma once
#include <set>

#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/mpls/bindings/LabelBindingTable.h"

namespace MplsAgent {

// Keeps in intfIpToId which peer of BGP labeled unicast is behind a next hop. A peer's router id contains the address
// that is also its next hop, so each peer with a binding table is entered under that address. Of several peers with one
// address, the one with the lowest id is entered. The mappings outlive the machine.
class BgpLuIntfIpToRouterIdSm final : public Kiv::StateMachine {
 public:
  BgpLuIntfIpToRouterIdSm(Ptr<const Mpls::LabelBindingTableColl> plbtColl,
                          Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToIdTable);

 private:
  void handleInitialized() override;
  void handlePeerRouterId(const Mpls::RouterId& rtrId);

  const Ptr<const Mpls::LabelBindingTableColl> plbtColl_;
  const Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToIdTable_;
  std::set<std::pair<Zonet::IpGenAddr, Mpls::RouterId>> peers_;
};

}  // namespace MplsAgent
