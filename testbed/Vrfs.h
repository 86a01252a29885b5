/*
 * Writes what other agents and the operator would say about VRFs into the router's stores. The
 * constructor fetches the entities once, and the methods or the public members then change them. A
 * VRF's name and its number meet only in idIs(), so a multicast interface, which goes by number,
 * belongs to a name through that call.
 */
#pragma once
#include "platform/kiv/Dir.h"
#include "platform/mpls/config/VrfLabelConfig.h"
#include "platform/routing/HardwareRouteStatus.h"
#include "platform/routing/MvpnIntfStatus.h"
#include "platform/routing/VrfIdMap.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays all who speak of VRFs: their numbers, their VLANs and multicast interfaces, and the labels that end in them.
struct Vrfs {
  explicit Vrfs(const Router& router)
      : ids(router.shared<Vrf::VrfIdMap::Status>("vrf/vrfIdMapStatus")),
        interfaces(router.shared<Routing::Multicast::MvpnIntfStatus>("routing/multicast/vpn/intfStatus")),
        vlans(router.central<Routing::Hardware::RouteStatus>("routing/hardware/route/status")),
        cli(router.central<Mpls::VrfLabelConfigInput>("routing/mpls/vrfLabel/input/cli")),
        multicastCli(router.central<Mpls::VrfLabelConfigInput>("routing/mpls/multicast/vrfLabel/input/cli")),
        producers(router.central<Kiv::Dir>("routing/mpls/vrfLabel/input/dynamic")) {}

  void idIs(const L3::VrfName& vrf, uint32_t id) const { ids->vrfIdToNameIs({{id}, vrf}); }
  void multicastInterfaceIs(uint32_t id, Zonet::IntfId intf) const { interfaces->vrfIntfIdIs({{id}, intf}); }
  // 0: none.
  void vlansAre(const L3::VrfName& vrf, uint16_t ipv4, uint16_t ipv6) const {
    // Both families are written each time, so the call replaces what was there: (vrf, 0, 12) also
    // ends an earlier IPv4 VLAN.
    const auto status = vlans->vrfStatusIs(vrf);
    status->vlanIdIs(Routing::Fwd0RoutingEthType::ipv4, ipv4);
    status->vlanIdIs(Routing::Fwd0RoutingEthType::ipv6, ipv6);
  }
  // The labels of a protocol, which comes with the first call.
  Ptr<Mpls::VrfLabelConfigInput> producer(const std::string& name) const {
    return Lumo::cast<Mpls::VrfLabelConfigInput>(producers->createEntity("Mpls::VrfLabelConfigInput", name));
  }

  const Ptr<Vrf::VrfIdMap::Status> ids;
  const Ptr<Routing::Multicast::MvpnIntfStatus> interfaces;
  const Ptr<Routing::Hardware::RouteStatus> vlans;
  // They have the same type but separate paths, so labels put into one don't show up in the other.
  const Ptr<Mpls::VrfLabelConfigInput> cli, multicastCli;
  const Ptr<Kiv::Dir> producers;
};

}  // namespace Testbed
