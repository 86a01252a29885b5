#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/protocols/LdpIdentifier.h"
#include "platform/routing/VrfName.h"

// What LDP says of itself: LdpStatusColl has one LdpGrStatus for each VRF in which LDP runs, and is empty when LDP is
// off. An entry arrives with defaults; its values, and the table of its neighbours' addresses, follow.

namespace Ldp {

// The LDP router to which each of the neighbours' interface addresses belongs, in one VRF.
class LdpIdIntfIpMappingTable final : public Kiv::Entity {
  KIV_MAP(Zonet::IpGenAddr, LdpIdentifier, intfIpToLdpId)
};

class LdpGrStatus final : public Kiv::Entity {
 public:
  explicit LdpGrStatus(L3::VrfName vrfName) : vrfName_(std::move(vrfName)) {}
  KIV_KEY(L3::VrfName, vrfName)
  // LDP has agreed to use entropy labels.
  KIV_VALUE(bool, entropyLabel)
  // Null until LDP has published the table.
  KIV_VALUE(Kiv::Ptr<const LdpIdIntfIpMappingTable>, mappingTable)
};

class LdpStatusColl final : public Kiv::Entity {
  KIV_ENTRIES(LdpGrStatus, grStatus)
};

}  // namespace Ldp
