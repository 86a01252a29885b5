#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/zonet/MplsLabel.h"

namespace Mpls {

struct LfibL2EvpnLabelInfo {
  uint32_t vlanId = 0;
  bool controlWord = false;       // a control word lies between the label and the frame
  bool dot1qTranslation = false;  // the frame's tag says to which VLAN it belongs
  KIV_FIELDS(Mpls::LfibL2EvpnLabelInfo, vlanId, controlWord, dot1qTranslation)
};

struct VlanAwareDecapKey {
  uint32_t label = 0;
  uint16_t tag = 0;
  KIV_FIELDS(Mpls::VlanAwareDecapKey, label, tag)
};

// The labels that are taken off to bridge the frame below them in a VLAN.
class LfibL2EvpnStatus final : public Kiv::Entity {
  KIV_MAP(Zonet::MplsLabel, LfibL2EvpnLabelInfo, labelInfo)
  KIV_MAP(VlanAwareDecapKey, uint16_t, vlanAwareDecapKeyToVlanIdMap)
};

}  // namespace Mpls
