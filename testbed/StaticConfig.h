/*
 * Writes static MPLS configuration into the router's stores, as an operator or a controller would.
 * The constructor fetches the four inputs once and keeps them as public members. The static
 * helpers only build values or edit the input they are given; swap() and pop() prepare vias that
 * routeIs() can put into a route.
 */
#pragma once
#include "platform/kiv/Dir.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays the operator and the controllers who configure static routes, multicast routes and tunnels.
struct StaticConfig {
  explicit StaticConfig(const Router& router)
      : cli(router.central<Mpls::RouteConfigInput>("routing/mpls/route/input/cli")),
        controllers(router.central<Kiv::Dir>("routing/mpls/route/input/dynamic")),
        multicast(router.central<Mpls::LfibCorestoreStatus>("mpls/staticMcast/lfib")),
        tunnels(router.central<Tunnel::Static::Config>("tunnel/static/config")) {}

  // Finds or creates.
  Ptr<Mpls::RouteConfigInput> controller(const std::string& name) const {
    return Lumo::cast<Mpls::RouteConfigInput>(controllers->createEntity("Mpls::RouteConfigInput", name));
  }

  static Mpls::RouteKeyAndMetric rkm(Zonet::MplsLabel label, Mpls::RouteMetric metric) { return {{label}, metric}; }
  // Edits a route in place.
  static void routeIs(const Ptr<Mpls::RouteConfigInput>& input, const Mpls::RouteKeyAndMetric& key,
                      const Kiv::SmallSet<Mpls::Via, 2>& vias) {
    // New vias go in before old ones go out, so an edit from one next hop to another never leaves
    // the route empty in between. With no vias the route stays, but has none.
    const auto route = input->routeIs(key);
    for (const Mpls::Via& via : vias) route->viaIs(via);
    for (const Mpls::Via& via : route->via())
      if (!vias.contains(via)) route->viaDel(via);
  }
  static Mpls::Via swap(Zonet::MplsLabel label, Mpls::Via via) {
    // Works on its own copy, so one via can serve for several labels. The stack is replaced, not
    // extended.
    via.labelAction = Zonet::MplsLabelAction::swap;
    via.labelStack = {label};
    return via;
  }
  static Mpls::Via pop(Mpls::Via via) {
    via.labelAction = Zonet::MplsLabelAction::pop;
    return via;
  }

  // A copy for each next hop, with its label.
  void multicastRouteIs(Zonet::MplsLabel label, const std::map<Zonet::IpGenAddr, Zonet::MplsLabel>& copies) const {
    // The set is filled first and written in one go, so readers don't meet half of it.
    Mpls::LfibCorestoreMplsViaSet viaSet{label};
    for (const auto& [hop, out] : copies)
      viaSet.mplsViaIs({hop, {.action = Zonet::MplsLabelAction::swap, .labelStack = {out}}});
    multicast->mplsViaSetIs(std::move(viaSet));
  }

  static Tunnel::TunnelTable::MplsVia push(Zonet::MplsLabel label, const Zonet::IpGenAddr& hop, Zonet::IntfId intf) {
    return {.nextHop = hop, .intf = intf, .labelOperation = {Zonet::MplsLabelAction::push, false, {label}}};
  }

  const Ptr<Mpls::RouteConfigInput> cli;
  const Ptr<Kiv::Dir> controllers;
  const Ptr<Mpls::LfibCorestoreStatus> multicast;
  const Ptr<Tunnel::Static::Config> tunnels;
};

}  // namespace Testbed
