#pragma once
#include "platform/mpls/bindings/LabelBindingTable.h"

namespace Mpls {

// Holds the binding tables of one protocol: both or none.
class CommonLib final : public Kiv::Entity {
  KIV_VALUE(Kiv::Ptr<LabelBindingTable>, localLabelBindingTable)
  KIV_VALUE(Kiv::Ptr<LabelBindingTableColl>, peerLabelBindingTableColl)
};

}  // namespace Mpls
