#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/Source.h"

namespace Mpls {

// How far a label source has caught up after a restart.
class LibProducerGrState final : public Kiv::Entity {
 public:
  explicit LibProducerGrState(LFib::Source source) : source_(source) {}
  KIV_KEY(LFib::Source, source)
  KIV_VALUE(bool, tunnelProducer)
  KIV_VALUE(bool, fibSmBacklogEmpty)
  KIV_VALUE(bool, nexthopSmBacklogEmpty)
  KIV_VALUE(bool, lfibGenSmBacklogEmpty)
};

}  // namespace Mpls
