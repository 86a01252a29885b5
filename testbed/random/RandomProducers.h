#pragma once
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "testbed/LfibProducer.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// All agents that make their label routes themselves, and who writes the debug LFIB.
class RandomProducers : Dice {
 public:
  RandomProducers(const Router& router, std::mt19937& numbers);

  void change();
  // All via sets and vias that are named exist, and no label is in two tables of the debug LFIB.
  void mend();

  std::vector<Zonet::MplsLabel> labels{100, 101, 102};

 private:
  Mpls::LfibViaSetKey anyViaSet(const LfibProducer& producer) const;
  std::vector<Mpls::LfibViaKey> someVias(const LfibProducer& producer) const;
  Mpls::LfibDot1qTagToVlanKey anyTags(const LfibProducer& producer) const;
  void viaIs(const LfibProducer& producer, const Mpls::LfibViaKey& key) const;
  void change(const LfibProducer& producer);
  void changeDebugLfib();

  std::vector<LfibProducer> producers_;  // a few of them
  const Ptr<Mpls::LfibCorestoreStatus> debug_;
};

}  // namespace Testbed
