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
  // In this order: its bindings are back, its FECs have their next hops, its routes are made. None is ever set back.
  KIV_VALUE(bool, inputReady)
  KIV_VALUE(bool, fibSmReady)
  KIV_VALUE(bool, lfibGenSmReady)
  // Each is true while no FEC waits for one thing: for next hops from the FIB, for next hops from the resolver, or for
  // its label route to be made.
  KIV_VALUE(bool, fibSmBacklogEmpty)
  KIV_VALUE(bool, nexthopSmBacklogEmpty)
  KIV_VALUE(bool, lfibGenSmBacklogEmpty)
  // How many changes the source's tunnel table had seen when lfibGenSmReady was set.
  KIV_VALUE(uint64_t, tunnelTableSeqNum)
};

}  // namespace Mpls
