#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/protocols/LdpStatusColl.h"

namespace MplsAgent {

// Copies LDP's mapping table, which names the LDP router of each interface address, into intfIpToId, where the label
// sources read it.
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
