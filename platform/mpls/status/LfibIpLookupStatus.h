#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/Via.h"
#include "platform/routing/VrfName.h"

namespace Mpls {

struct LfibIpLookupStatusLabelVrfAf {
  Zonet::MplsLabel label;
  L3::VrfName vrfName;
  PayloadType payloadType = PayloadType::none;
  KIV_FIELDS(Mpls::LfibIpLookupStatusLabelVrfAf, label, vrfName, payloadType)
};

// The labels that are taken off to look the packet up in the IP routes of a VRF.
class LfibIpLookupStatus final : public Kiv::Entity {
  KIV_SET(LfibIpLookupStatusLabelVrfAf, labelVrfAf)
};

}  // namespace Mpls
