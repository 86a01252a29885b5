#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/Source.h"

namespace Mpls {

// Stands for a label source whose LFIB another agent makes and that must catch up after a restart.
class LfibProducerGrState final : public Kiv::Entity {
 public:
  explicit LfibProducerGrState(LFib::Source source) : source_(source) {}
  KIV_KEY(LFib::Source, source)
  // The other agent has filled the LFIB again.
  KIV_VALUE(bool, inputReady)
};

}  // namespace Mpls
