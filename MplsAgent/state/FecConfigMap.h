#pragma once
#include "MplsAgent/state/FecConfig.h"
#include "platform/mpls/types/Source.h"

namespace MplsAgent {

// The FECs of one label source: those for which its local label binding table has a binding. A source that stitches may
// leave out FECs that it can't serve: see FecConfigSm.
class FecConfigMap final : public Kiv::Entity {
  KIV_VALUE(Mpls::LFib::Source, source)
  KIV_ENTRIES(FecConfig, fecConfig)
};

}  // namespace MplsAgent
