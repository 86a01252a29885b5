// A switchover, from the first stage to the last stale label.
#include "testbed/Ldp.h"
#include "testbed/LfibProducer.h"
#include "testbed/Refill.h"
#include "testbed/Resolver.h"
#include "testbed/Story.h"

namespace {

using Mpls::LFib::Source;
using Testbed::text;

// What DUMP_GR_STATE says of the restart's progress.
Testbed::Lines progress(Testbed::Router& router) {
  Testbed::Lines lines;
  std::istringstream dump(router.dump());
  std::string source;
  for (std::string word; dump >> word;) {
    // Without a '=' find() gives npos, and npos + 1 wraps to 0, so name and value are both the
    // whole word. Such a word cannot pass the second test below, which wants them to differ.
    const std::string name = word.substr(0, word.find('=')), value = word.substr(word.find('=') + 1);
    // The source applies to the words that follow, until another one is named. What comes before
    // the first source is shown without one.
    if (name == "source") source = value + " ";
    if (value == "yes" && (name.find("Ready") != std::string::npos || name == "ssoGrDone"))
      lines.insert(text("state: ", source, name));
  }
  return lines;
}

Testbed::Lines viaSets(const Testbed::Router& router) {
  uint32_t ofLdp = 0;
  // The comparison counts as 0 or 1, so this adds up the sets whose key names LDP.
  for (const Mpls::LfibViaSet& viaSet : router.transit->viaSet()) ofLdp += viaSet.key().source == Source::ldp;
  return {text("via sets of LDP: ", ofLdp)};
}

void vpnLabelIs(const Testbed::LfibProducer& bgp, Zonet::MplsLabel label) {
  const Mpls::LfibIpLookupVia lookup{.vrfName = L3::VrfName("red"), .payloadType = Mpls::PayloadType::ipv4_};
  // The calls run from the inside out: via, via set, route. The keys are the same at each call, so
  // calling it again after the switchover restores exactly what was there before.
  bgp.routeIs(label, bgp.viaSetIs(1, {bgp.viaIs(Mpls::LfibViaType::ipLookup, 1, lookup)}));
}

}  // namespace

int main() {
  Testbed::Story story("A switchover loses no label.");
  story.alsoShow([&](const Testbed::Router&) { return progress(story); });
  story.alsoShow(viaSets);
  const Testbed::Ldp ldp(story);
  const Testbed::Resolver resolver(story);
  const Testbed::LfibProducer bgp(story, "bgpL3Vpn", Source::bgpL3Vpn);
  const auto& vpn = bgp.lfib;
  const Testbed::Refill ldpRefill(*ldp.bindings), vpnRefill(*vpn);

  const Mpls::FwdEqvClass f("10.9.0.4/32"), g("10.9.0.5/32");
  const Zonet::IpGenAddr nextHop("10.0.1.2");
  // Gives a prefix what its label route needs: an answer that names way 7, a local label, and a
  // peer's label that is higher by 1000, so 3104 goes out as 4104. The agent then comes to rest
  // before the next prefix is bound.
  const auto bind = [&](const Mpls::FwdEqvClass& fec, uint32_t label) {
    resolver.answerIs(fec.prefix().ipGenAddr(), 7);
    ldp.localLabelIs(fec, label);
    ldp.peerLabelIs(Testbed::Ldp::peer(2), fec, label + 1000);
    story.idle();
  };

  story.config->mplsRoutingIs(true);
  story.start();
  resolver.wayIs(7, nextHop, Zonet::IntfId("Ethernet1"));
  ldp.neighbourIs(nextHop, Testbed::Ldp::peer(2));
  ldp.runningIs(true);
  bind(f, 3104);
  bind(g, 3105);
  vpnLabelIs(bgp, 3700);
  story.step("LDP has labels for two prefixes, and BGP one for a VPN.", 100);

  story.host.switchover();
  // The refill begins before the tables are emptied, so that the empty tables are not taken for
  // LDP's final word.
  ldpRefill.begin();
  ldp.bindings->localLbtLabelDelAll();
  ldp.bindings->peerLbtLabelDelAll();
  vpnRefill.begin();
  // Routes go before via sets and these before vias, the reverse of the order in which they are
  // made, so nothing refers to an entry already deleted.
  vpn->lfibRouteDelAll();
  vpn->viaSetDelAll();
  vpn->ipLookupViaDelAll();
  story.step("The standby takes over. LDP and BGP start with empty tables.");

  story.step("70 s later they are still empty, and the hardware forwards as before.", 70);

  bind(f, 3104);
  ldpRefill.complete(/*butFor=*/1);
  story.step("LDP binds 10.9.0.4 again, and completes six of its seven collections.");

  ldpRefill.complete();
  story.step("It completes the seventh.");

  // The clock stands at 70 s after the switchover, so this makes 80. The steps below add 4, 1, 54
  // and 1 and reach 84, 85, 139 and 140 s, just before and at each of two deadlines.
  story.runFor(10);
  vpnLabelIs(bgp, 3700);
  vpnRefill.complete();
  story.step("At 80 s BGP has its label back, and says so.");

  story.step("At 84 s nothing has been withdrawn.", 4);
  story.step("At 85 s the routes that have not come back leave the hardware.", 1);
  story.step("At 139 s their tunnels and requests still stand.", 54);
  story.step("At 140 s they go.", 1);
}
