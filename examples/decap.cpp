// Labels that end here, and a multicast label that begins to pass through as well.
#include "testbed/Hardware.h"
#include "testbed/LfibProducer.h"
#include "testbed/Story.h"
#include "testbed/Vrfs.h"

// The tables are written first and the story then steps, so what a step shows is the answer to the
// writes since the step before. Two of the waits depend on those before them: the 2 s after a
// route is given and the 600 s in which nothing is reported.
int main() {
  using namespace Mpls;
  Testbed::Story story("Labels that end here, and what the hardware reports.");
  story.alsoShow(Testbed::hardwareStatus);
  const Testbed::Hardware hardware(story);
  const Testbed::Vrfs vrfs(story);
  const Testbed::LfibProducer evpn(story, "bgpL2Evpn", LFib::Source::bgpL2Evpn),
      mldp(story, "mldp", LFib::Source::mldp);

  // This is set before start(), so the agent finds the requirement when it first reads the
  // hardware's capabilities.
  hardware.capability->mplsDmaLabelToVlanMappingRequiredIs(true);
  story.config->mplsRoutingIs(true);
  story.start();
  story.step("The agent starts, on hardware whose driver must know the VLAN of each label that ends here.", 10);

  vrfs.vlansAre("north", 2711, 2712);
  vrfs.cli->vrfLabelIs({4711, "north"});
  story.step("The operator lets label 4711 end in the VRF north, which has VLAN 2711 for IPv4 and 2712 for IPv6.");

  evpn.tagIs(77, 41, 941);
  // Via, via set and route refer to each other by key: 77 is the tag entry just written, the via
  // goes into set 1, and label 6100 names that set. Written in this order, none of them points to
  // something that is not there yet.
  const auto bridge = evpn.viaIs(LfibViaType::evpnVlanAware, 1, LfibEvpnVlanAwareVia{.dot1qTagToVlanKey = {77}});
  evpn.routeIs(6100, evpn.viaSetIs(1, {bridge}));
  story.step("EVPN bridges the frames below label 6100 by their tags.");

  const auto receiver =
      mldp.viaIs(LfibViaType::multicastIpLookup, 1,
                 LfibMulticastIpLookupVia{.intf = Zonet::IntfId("Pmsi1"), .payloadType = PayloadType::ipv4_});
  const auto tree = mldp.multicastViaSetIs(1, {receiver});
  mldp.routeIs(5200, tree);
  story.step("A multicast tree ends here, under label 5200.");
  story.step("After 2 s the hardware is taken to have it.", 2);

  const auto branch = mldp.viaIs(LfibViaType::mpls, 2,
                                 LfibMplsVia{.labelStack = {5300},
                                             .intf = Zonet::IntfId("Ethernet1"),
                                             .nextHop = Zonet::IpGenAddr("10.0.1.2"),
                                             .labelAction = Zonet::MplsLabelAction::swap});
  // The set keeps its number 1 and gains a second member. Route 5200 names the set by key, so it
  // need not be written again, and tree still stands for the same set below.
  mldp.multicastViaSetIs(1, {receiver, branch});
  story.step("A router downstream joins the tree. The old route stays, however long the new one takes.", 600);
  // The hardware reports in two parts, the route here and the local copy two lines below. The step
  // between them shows that the first part alone does not settle the matter.
  hardware.routeIs(5200);
  story.step("The hardware reports the new route, but not yet the copy that ends here.");
  hardware.status->mcastViaIs({{tree, receiver}, true});
  story.step("Now it reports that too.");

  // The set lets go of the branch before the via is deleted, so it does not name a missing via in
  // between.
  mldp.multicastViaSetIs(1, {receiver});
  mldp.viaDel(branch);
  story.step("The router downstream leaves.");
  story.step("After 2 s the transit route is no longer needed.", 2);
  hardware.report();
  story.step("The hardware takes its reports back.");

  story.crash();
  // The label is deleted while no agent runs. The new agent gets no notice of that, and has to
  // find it out by comparing what was left behind with what is configured now.
  vrfs.cli->vrfLabelDel(4711);
  story.start();
  story.step("The agent crashes, and label 4711 is given up meanwhile. The new agent tells the driver what it finds.");
  story.step("It has seen all there is, and cleans up.", 5);
}
