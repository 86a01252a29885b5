#pragma once
#include <set>

#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/mpls/bindings/LabelBindingTable.h"

namespace MplsAgent {

// A peer of BGP labeled unicast is known by the address that is also its next hop. So this maps the address of each
// peer that has a binding table to that peer; of several peers with one address, to the one with the lowest id.
// The mappings outlive the machine.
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
