// What an operator and a controller configure: static routes, a multicast route and a tunnel.
#include "testbed/Fib.h"
#include "testbed/FibResolver.h"
#include "testbed/Hardware.h"
#include "testbed/Links.h"
#include "testbed/StaticConfig.h"
#include "testbed/Story.h"

using namespace Testbed;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;

// Which resolvers are asked to serve the default VRF, and which via set each static label uses.
static Lines details(const Router& router) {
  Lines lines;
  for (const char* client : {FibResolver::kUnicast, FibResolver::kMulticast})
    if (FibResolver(router, client).asked()) lines.insert(text("request for the default VRF at resolver ", client));
  // The via set's id is shown because the route can move to another set while its label stays the
  // same. Without a route for 5001 there is no line.
  if (const auto route = router.transit->lfibRouteFind({5001}))
    lines.insert(text("label 5001 uses via set ", route->viaSetKey.id));
  return lines;
}

int main() {
  Story story("Static routes, a static multicast route and a static tunnel.");
  story.alsoShow(details);
  const StaticConfig config(story);
  const FibResolver resolver(story), multicastResolver(story, FibResolver::kMulticast);
  const Links links(story);
  const Fib fib(story);
  // Shadows nothing but the duration: the events below take 0.2 s each, and the start alone is
  // given 60 s.
  const auto step = [&](const char* event) { story.step(event, 0.2); };

  const IpGenAddr hop("192.0.2.9"), peer("198.51.100.7");
  const IpGenPrefix network("192.0.2.0/24");
  const IntfId ethernet5("Ethernet5");

  story.config->mplsRoutingIs(true);
  story.start();
  story.step("The agent starts, with MPLS on.", 60);

  // Label and metric together form the key, so the routes with metric 30 and 90 stand side by side
  // and can be deleted separately.
  config.routeIs(config.cli, config.rkm(5001, 30), {config.swap(5001, {.nextHop = hop})});
  config.routeIs(config.cli, config.rkm(5001, 90), {config.swap(7002, {.nexthopGroupName = {"spare"}})});
  links.groups->nexthopGroupEntryIs({"spare", 12});
  step("The operator sends label 5001 to 192.0.2.9 with metric 30, and to the group 'spare' with metric 90.");
  // The routes were configured before the resolver serves the VRF, so the step above shows the
  // agent's request while no answer can come yet.
  resolver.servesIs(true);
  step("The resolver serves the default VRF.");
  // 0x41 is the 65 of the messages. The third next hop carries the label 900 and so differs from
  // the other two, which matters when a route wants to point to the adjacency as a whole.
  fib.adjacencyIs({{0x41},
                   {{IpGenAddr("172.16.1.2"), ethernet5},
                    {IpGenAddr("172.16.2.2"), IntfId("Ethernet6")},
                    {IpGenAddr("172.16.3.2"), IntfId("Ethernet7"), 900}}});
  resolver.answerIs(hop, network, 0x41);
  step("192.0.2.9 lies behind adjacency 65, which has three next hops; the third needs a label of its own.");
  // Two things have to come together, what the hardware can do and what the operator allows, and
  // both are given in one step.
  Hardware(story).features->lfibOptimizationSupportedIs(true);
  story.config->optimizeStaticRoutesIs(true);
  step("The operator lets static routes point to adjacencies.");

  const auto controller = config.controller("te");
  // Same label and metric as the operator's route, but from another source, so the metric cannot
  // decide between the two.
  config.routeIs(controller, config.rkm(5001, 30), {config.pop({.nextHop = peer})});
  // This route names its interface and follows the BGP session with its next hop, which the next
  // two steps bring up and down again.
  config.routeIs(controller, config.rkm(5002, 1),
                 {config.pop({.nextHop = peer, .intf = IntfId("Ethernet8"), .trackBgpPeer = true})});
  step("A controller has its own route for 5001, metric 30, and sends 5002 to the BGP peer 198.51.100.7.");
  links.sessionIs(peer, true);
  step("The session with that peer is established.");
  links.sessionIs(peer, false);
  step("It fails.");

  config.multicastRouteIs(6001, {{hop, 6101}});
  // The multicast resolver answers for itself. What the unicast resolver said of the same next hop
  // has to be repeated here.
  multicastResolver.answerIs(hop, network, 0x41);
  step("The operator sends a copy of label 6001 to 192.0.2.9, and the multicast resolver knows the way.");
  config.tunnels->entryIs(
      {"blue", IpGenPrefix("2001:db8:7::1/128"), {config.push(8001, IpGenAddr("2001:db8:5::2"), ethernet5)}});
  step("The operator configures the tunnel 'blue' over Ethernet5.");
  // The tunnel's next hop is an IPv6 address on Ethernet5. Routing is switched on a step later, so
  // that the tunnel is first seen without it.
  links.routingIs(ethernet5, Zonet::AddressFamily::ipv6, true);
  step("Ethernet5 routes IPv6.");

  config.cli->routeDel(config.rkm(5001, 90));
  // The resolver's answer still names adjacency 65 when that goes. It is withdrawn a step later,
  // so the state in between can be seen.
  fib.adjacencyDel({0x41});
  step("The operator deletes metric 90, and the FIB adjacency 65. Label 5001 waits for the resolver's word.");
  resolver.answerDel(hop);
  step("There is no way to 192.0.2.9.");
  // Deleting the controller's entity takes both of its routes, 5001 and 5002, at once. The
  // operator then has just the route for 5001 with metric 30 left.
  config.controllers->deleteEntity("te");
  config.cli->routeDelAll();
  step("The controller goes, and the operator deletes the last static route.");
}
