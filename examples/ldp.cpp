// The life of one LDP label.
#include "testbed/Ldp.h"

#include "testbed/Resolver.h"
#include "testbed/Story.h"

int main() {
  using Testbed::Resolver;
  Testbed::Story story("The life of one LDP label.");
  story.alsoShow(Testbed::labelSources);
  const Testbed::Ldp ldp(story);
  const Resolver resolver(story), overRsvp(story, Resolver::kOverRsvp);

  const Mpls::FwdEqvClass fec("10.0.0.1/32");
  const Zonet::IpGenAddr address("10.0.0.1"), nextHop("10.0.1.2"), tunnelEnd("2.2.2.2");
  const Zonet::IntfId ethernet1("Ethernet1");
  const Mpls::RouterId peer = Testbed::Ldp::peer(2);

  story.start();
  story.step("The agent starts.");
  story.config->mplsRoutingIs(true);
  story.step("The operator switches MPLS on.");
  ldp.neighbourIs(nextHop, peer);
  ldp.neighbourIs(tunnelEnd, peer);
  ldp.runningIs(true);
  story.step("LDP finds the router 2.2.2.2 behind 10.0.1.2.");
  ldp.localLabelIs(fec, 100);
  story.step("LDP takes packets to 10.0.0.1 under label 100.");
  ldp.peerLabelIs(peer, fec, 200);
  story.step("Router 2.2.2.2 takes them under label 200.");
  // The way is written under number 7 before the answer that names it, and both reach the agent in
  // one step.
  resolver.wayIs(7, nextHop, ethernet1);
  resolver.answerIs(address, 7);
  story.step("The way to 10.0.0.1 leads over 10.0.1.2 on Ethernet1.");

  // Peer, FEC and label together name the binding, so the label has to be given for deletion too.
  ldp.peerLabelDel(peer, fec, 200);
  story.step("Router 2.2.2.2 withdraws its label.");
  ldp.peerLabelIs(peer, fec, 200);
  story.step("It takes label 200 again.");
  story.config->mplsRoutingDisabledIntfIs(ethernet1, true);
  story.step("The operator switches MPLS off on Ethernet1.");
  story.config->mplsRoutingDisabledIntfDel(ethernet1);
  story.step("And on again.");

  ldp.bindings->peerLbtUseEntropyLabelIs({peer, fec});
  ldp.status->grStatus(L3::DEFAULT_NS)->entropyLabelIs(true);
  story.step("LDP agrees on entropy labels with 2.2.2.2.");
  overRsvp.wayIs(7, tunnelEnd, Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(0x100000000005));
  overRsvp.answerIs(address, 7);
  story.step("An RSVP tunnel to 2.2.2.2 comes up, and LDP prefers it.");
  // The bindings and the resolvers' answers stay as they are, so what goes in this step goes
  // because LDP no longer runs.
  ldp.runningIs(false);
  story.step("LDP ends.");
}
