#pragma once
#include "platform/kiv/Attributes.h"

// What the agent reports of itself to others. What it says about single FECs is in ApiStatus.h.

namespace Mpls {

// "routing/mpls/agentRuntimeStatus"
class MplsAgentRuntimeStatus final : public Kiv::Entity {
  KIV_VALUE(bool, agentEnabled)
};

// "routing/mpls/lfibInfo"
class LfibInfo final : public Kiv::Entity {
  KIV_VALUE(bool, nexthopResolutionAllowDefaultRoute)
};

}  // namespace Mpls
