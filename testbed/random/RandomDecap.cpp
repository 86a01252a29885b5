/*
 * Changes the VRFs, the labels bound to them and what the hardware reports, one random write or
 * small group of writes at a time. Operator and protocols draw from overlapping labels, so their
 * claims can collide, and the hardware's reports move independently of both.
 */
#include "testbed/random/RandomDecap.h"

namespace Testbed {

using Mpls::VrfLabelConfigInput;

RandomDecap::RandomDecap(const Router& router, std::mt19937& numbers)
    : Dice{numbers},
      vrfs(router),
      hardware(router),
      routing{router.central<Routing::Config>("routing/config"), router.central<Routing6::Config>("routing6/config")} {
  for (uint32_t label = 1; label <= 14; ++label) labels.emplace_back(label);
}

void RandomDecap::changeVrfs() {
  const char* vrf = any(kVrfs);
  const std::string name = oneIn(2) ? "bgp" : "cli";
  // Half the draws take a dynamic label, so the CLI can claim one that a producer also hands out.
  const Zonet::MplsLabel dynamicLabel = any(dynamicLabels), label = oneIn(2) ? dynamicLabel : any(labels);
  const uint32_t what = below(12);
  if (what < 1) return void(vrfs.vlans->vrfStatusDel(vrf));
  if (what < 4) {
    // IPv4 gets 0 to 2 and IPv6 gets 0, 10 or 20, so the two can be equal only at 0.
    const auto ipv4 = static_cast<uint16_t>(below(3)), ipv6 = static_cast<uint16_t>(10 * below(3));
    return vrfs.vlansAre(below(4) ? vrf : L3::DEFAULT_NS, ipv4, ipv6);
  }
  if (what < 5) return vrfs.cli->vrfLabelIs({label, vrf});
  if (what < 7) return void(vrfs.cli->vrfLabelDel(label));
  if (what < 8) {
    const uint32_t family = below(2);
    return routing[family]->routingIs(below(2));
  }
  if (what < 9) {
    // The producer leaves the directory before its labels are deleted.
    if (const auto gone = Lumo::cast<VrfLabelConfigInput>(vrfs.producers->deleteEntity(name))) gone->vrfLabelDelAll();
  } else if (what < 10) {
    const auto anew = Lumo::make<VrfLabelConfigInput>(name);
    // The label goes in before the producer is entered, so it is there from the start.
    anew->vrfLabelIs({dynamicLabel, vrf, true});
    vrfs.producers->entityPtrIs(name, anew);
  } else if (const auto producer = vrfs.producer(name)) {
    what < 11 ? producer->vrfLabelIs({dynamicLabel, vrf, true}) : void(producer->vrfLabelDel(dynamicLabel));
  }
}

void RandomDecap::changeHardware() {
  if (oneIn(2)) return hardware.report([this] { return oneIn(2); });
  const Zonet::MplsLabel label = any(labels);
  hardware.routeIs(label, oneIn(3));
  // Only entries that exist already are taken back, about one in eight.
  for (const auto& info : hardware.status->viaSet())
    if (oneIn(8)) hardware.status->viaSetIs({info.key(), false});
  for (const auto& info : hardware.status->mcastVia())
    if (oneIn(8)) hardware.status->mcastViaIs({info.key(), false});
}

}  // namespace Testbed
