// BGP's labels, and labels that lead from one protocol to the other.
#include "testbed/Bgp.h"
#include "testbed/Ldp.h"
#include "testbed/Resolver.h"
#include "testbed/Story.h"

namespace {

// The via sets that BGP labeled unicast keeps whether routes use them or not.
Testbed::Lines reservedViaSets(const Testbed::Router& router) {
  Testbed::Lines lines;
  // An empty via set has no first via, so the count is checked before the look at place 0. That
  // first via alone decides whether the set is reserved.
  for (const auto& viaSet : router.transit->viaSet())
    if (viaSet.viaKeys() && viaSet.viaKey()[0].viaType == Mpls::LfibViaType::reservedIpLookup)
      lines.insert("transit via set, reserved: " + Testbed::describe(*router.transit, viaSet.key()));
  return lines;
}

}  // namespace

int main() {
  using Mpls::FwdEqvClass, Zonet::IntfId, Zonet::IpGenAddr;
  // One router lives through all the steps: each step() closes a group of changes with its
  // sentence, and later steps build on labels and via sets from earlier ones.
  Testbed::Story story("BGP's labels, and labels that lead from one protocol to the other.");
  // Both are functions that turn the router's state into lines, shown in addition to the usual
  // ones.
  story.alsoShow(Testbed::labelSources);
  story.alsoShow(reservedViaSets);
  const Testbed::Bgp bgp(story);
  const Testbed::Ldp ldp(story);
  const Testbed::Resolver resolver(story);

  const FwdEqvClass outside("198.51.100.7/32"), outside6("2001:db8:7::/48"), inside("10.0.0.1/32"),
      link("192.0.2.4/32");
  const IpGenAddr bgpPeer("203.0.113.9"), bgpPeer6("2001:db8::9"), ldpNextHop("10.0.1.2");
  const Mpls::RouterId ldpPeer = Testbed::Ldp::peer(2);

  story.start();
  story.step("The agent starts.");

  story.config->mplsRoutingIs(true);
  story.step("The operator switches MPLS on.");

  bgp.lu.localLabelIs(outside, 5100);
  bgp.peerLabelIs(bgpPeer, outside, 5200);
  bgp.lu.viaSetOfIs(outside, 41);
  // Via set 42 is named as the backup here but is given only in the next step, so the story also
  // shows the time in between.
  bgp.lu.viaSetIs(41, {{.nextHop = bgpPeer, .intf = IntfId("Ethernet3")}}, 42);
  story.step("BGP takes 198.51.100.7 under label 5100, its peer under 5200. Via set 41 leads there; its backup is 42.");

  bgp.lu.lookupViaSetIs(42);
  story.step("Via set 42 comes: it looks packets up.");

  bgp.lu.localLabelIs(outside6, 5106);
  bgp.peerLabelIs(bgpPeer6, outside6, Zonet::MplsLabel::implicitNull);
  bgp.lu.viaSetOfIs(outside6, 61);
  // Shares backup 42 with via set 41, although the prefix is of the other address family.
  bgp.lu.viaSetIs(61, {{.nextHop = bgpPeer6, .intf = IntfId("Ethernet3")}}, 42);
  story.step("An IPv6 prefix with the same backup gets label 5106. The peer wants its packets without a label.");

  ldp.neighbourIs(ldpNextHop, ldpPeer);
  ldp.runningIs(true);
  ldp.localLabelIs(outside, 610);
  story.step("LDP comes on, and takes 198.51.100.7 under label 610.");

  // This flag ties LDP's label 610 to the BGP route for the same prefix; until now LDP has no peer
  // label for it.
  ldp.bindings->localLbtFecLabelSetFlagsIs({outside, {.fecSrcProtoBgpLu = true}});
  story.step("It says that BGP is behind this label.");

  // The same id as before: 41 had a via to the BGP peer and now becomes a lookup, under the prefix
  // that still uses it.
  bgp.lu.lookupViaSetIs(41);
  story.step("Via set 41 looks packets up itself now.");

  ldp.localLabelIs(inside, 100);
  ldp.peerLabelIs(ldpPeer, inside, 200);
  // The answer below refers to this way by its number, 7, and it uses the next hop that LDP knows
  // as its neighbour.
  resolver.wayIs(7, ldpNextHop, IntfId("Ethernet1"));
  resolver.answerIs(inside.prefix().ipGenAddr(), 7);
  story.step("LDP has a path to 10.0.0.1.");

  bgp.lu.localLabelIs(inside, 5101);
  // The counterpart of the flag above: here BGP's label 5101 leads into the path that LDP has.
  bgp.lu.bindings->localLbtFecLabelSetFlagsIs({inside, {.fecSrcProtoLdp = true}});
  story.step("BGP offers it to its peers under label 5101.");

  bgp.hasPeersIs(true);
  bgp.ls.localLabelIs(link, 7000);
  bgp.ls.viaSetOfIs(link, 41);
  // Link state has a via set 41 of its own, given through bgp.ls and not through bgp.lu.
  bgp.ls.lookupViaSetIs(41);
  story.step("BGP link state gives out label 7000, whose packets are looked up.");

  // LDP goes while BGP's label 5101 still names it as the source, and while BGP's own labels
  // remain.
  ldp.runningIs(false);
  story.step("LDP ends.");

  story.config->mplsRoutingIs(false);
  story.step("The operator switches MPLS off.");
}
