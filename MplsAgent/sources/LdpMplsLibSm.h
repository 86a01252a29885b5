#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/protocols/LdpStatusColl.h"

namespace MplsAgent {

// Copies from LDP's mapping table into intfIpToId, which the label sources read, to which LDP router each interface
// address belongs.
class LdpMplsLibSm final : public Kiv::StateMachine {
 public:
  LdpMplsLibSm(Ptr<const Ldp::LdpIdIntfIpMappingTable> intfIpToLdpIdMappingTable,
               Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToRouterIdMappingTable);

 private:
  void handleInitialized() override;
  void handleIntfIpToLdpIdMapping(const Zonet::IpGenAddr& address);

  const Ptr<const Ldp::LdpIdIntfIpMappingTable> intfIpToLdpIdMappingTable_;
  const Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToRouterIdMappingTable_;
};

}  // namespace MplsAgent
