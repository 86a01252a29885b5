#pragma once
#include "testbed/Bgp.h"
#include "testbed/Ldp.h"
#include "testbed/Resolver.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// LDP with its two resolvers, and BGP.
class RandomBindings : Dice {
 public:
  RandomBindings(const Router& router, std::mt19937& numbers);

  void change();
  // Every via set and every way that is named exists.
  void mend();
  // No two FECs of a protocol have one label.
  void endConflicts();

  Ldp ldp;
  const Bgp bgp;
  const Resolver resolver, overRsvp;

  std::vector<Mpls::FwdEqvClass> fecs;
  std::vector<Zonet::IpGenAddr> nextHops;
  std::vector<Zonet::IntfId> intfs;
  std::vector<Mpls::MplsDynamicLabelStack> localStacks, peerStacks;

 private:
  Mpls::FibVia anyVia() const { return {.nextHop = any(nextHops), .intf = any(intfs), .weight = 1 + below(2)}; }
  void changeLdpStatus();
  void changeBinding(CommonLibMemtab::LabelBindingTable& table, const Mpls::RouterId& peer);
  void changeViaSet(const BgpLabels& family);
  void changeWay(const Resolver& one);
};

}  // namespace Testbed
