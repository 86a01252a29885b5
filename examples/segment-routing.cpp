// Segments, from what an IGP says to what the hardware is given.
#include "platform/kiv/value/Text.h"
#include "platform/protocols/FlexAlgoConfig.h"
#include "testbed/Bgp.h"
#include "testbed/Fib.h"
#include "testbed/Hardware.h"
#include "testbed/Igp.h"
#include "testbed/Ldp.h"
#include "testbed/Story.h"

namespace {

using Testbed::Igp;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;

// This router is A; B and C are its neighbours, D is far.
struct SrStory : Testbed::Story {
  SrStory() : Story("Segments, from what an IGP says to what the hardware is given.") {
    alsoShow(Testbed::labelSources);
  }
  // A fifth of a second passes in a step, far less than the 10 s that main() allows for the start.
  void tell(const std::string& event) { step(event, 0.2); }
  // The five parts share their tables and build on each other, so main() has to call them in this
  // order. For instance, adjacency 81 is made here and 77 in optimizations(), and the later parts
  // use both; the segment of r comes from otherSegments() and is needed in stitching().
  void segmentsOfIsis();
  void optimizations();
  void otherSegments();
  void stitching();
  void segmentsOfOspf();

  const Igp isis{*this}, ospf{*this, Mpls::Protocol::ospf};
  const Testbed::Fib fib{*this};
  const Testbed::Ldp ldp{*this};
  const Testbed::Bgp bgp{*this};
  // The Hardware object is temporary, and only its table of features is kept.
  const Kiv::Ptr<Routing::Hardware::Status> hardware = Testbed::Hardware(*this).features;

  const Mpls::RouterId a = Igp::isis(0xa), b = Igp::isis(0xb), c = Igp::isis(0xc), d = Igp::isis(0xd);
  const Mpls::FibVia toB{IpGenAddr("172.20.3.2"), IntfId("Ethernet4")};
  const Mpls::FibVia toC{IpGenAddr("172.20.5.2"), IntfId("Ethernet6")};
  const IpGenPrefix p{"172.16.9.9/32"}, q{"198.51.100.8/32"}, r{"198.51.100.9/32"};
  // First label and size, so the labels 18000 to 18999.
  const Mpls::LabelRange common{18000, 1000};
  bool showsBindings = true;
};

void SrStory::segmentsOfIsis() {
  // What is registered here stays for the whole story. The flag turns it off by having it return
  // no lines, and is read through this at each step.
  alsoShow([this](const Router& router) { return showsBindings ? Testbed::srBindings(router) : Testbed::Lines(); });
  // A segment's label is the first label of the block plus its index, here within 40000 to 41999.
  isis.enable(a, {40000, 2000});
  tell("IS-IS starts segment routing as router A, with the SRGB 40000/2000.");
  isis.neighbourIs(toB, b);
  isis.neighbourIs(toC, c);
  isis.originatorIs({p}, c);
  tell("It finds B behind 172.20.3.2 and C behind 172.20.5.2. C originates 172.16.9.9.");
  isis.globalBlockIs(b, {52000, 2000});
  isis.globalBlockIs(c, {61000, 500});
  // Index 39 becomes label 40039 at A, 52039 at B and 61039 at C. A packet that arrives with 40039
  // therefore needs a different label for each next hop.
  isis.prefixSegmentIs({p}, {.sid = {39}, .routerId = c});
  tell("B has the SRGB 52000/2000, C 61000/500. The segment of 172.16.9.9 has index 39.");
  fib.adjacencyIs({81}, {toB, toC});
  isis.routeIs({p}, {81});
  tell("The way there, adjacency 81, leads over both.");
  // The flag beside 362144 says that the number is a label and no index. The segment in the next
  // line lacks it: its 610 gives 40610 at A and 52610 at B, while C's block of 500 ends with index
  // 499.
  isis.adjacencySegmentIs({{362144, true}}, {.owner = a, .isLocal = true, .nexthop = {toB}, .neighbour = b});
  isis.adjacencySegmentIs({{610}}, {.owner = d, .fecId = {81}});
  tell("The link to B gets label 362144, a link of the far router D the index 610: too high for C.");

  // C is both the originator and a next hop. Without this flag A pops the label before it sends to
  // C; with it the packet has to arrive there with 61039.
  isis.originatorIs({p}, c, {.noPhp = true});
  tell("C wants to see its label.");
  isis.originatorIs({p}, c);
  tell("It no longer does.");
  // The indices stay and the labels follow the block: 39 now gives 44039, and 610 gives 44610.
  isis.status->srgbIs({44000, 2000});
  tell("A's SRGB moves to 44000.");
  hardware->lfibOptimizationSupportedIs(true);
  fib.adjacencyIs({81}, {toC});
  tell("The hardware learns to point to adjacencies, and B leaves adjacency 81.");
  isis.disable();
  tell("Segment routing ends.");
  showsBindings = false;
}

void SrStory::optimizations() {
  // Undoes what segmentsOfIsis() left behind, before anything new is written. C keeps its block
  // 61000/500, on which the later parts depend.
  hardware->lfibOptimizationSupportedIs(false);
  isis.status->adjacencySegmentDelAll();
  isis.prefixSegmentDel({p});
  isis.globalBlockIs(b, common);
  // With the same block at A and B, index 8 is label 18008 on both sides, and a packet to D keeps
  // its label on the way over B.
  isis.enable(a, common);
  isis.prefixSegmentIs({q}, {.sid = {8}, .routerId = d});
  fib.adjacencyIs({77}, {toB});
  isis.routeIs({q}, {77});
  tell("On plain hardware it starts afresh, A and B with the SRGB 18000/1000. Adjacency 77 leads over B to D.");
  hardware->lfibOptimizationSupportedIs(true);
  tell("The hardware learns to point to adjacencies.");
  // The route is given a key and no via set: that it exists is enough here.
  lfibOf("bgpLu")->lfibRouteIs({.routeKey = Mpls::RouteKey::fromLabel(5100)});
  tell("BGP labeled unicast has a route: tunnels must list their next hops.");
  config->optimizeLfibRoutesIs(false);
  tell("The operator wants label routes to do so too.");
  // No step follows in this method, so the effect shows in the first step of otherSegments().
  hardware->lfibOptimizationSupportedIs(false);
}

void SrStory::otherSegments() {
  const IpGenPrefix q6("2001:db8::8/128");
  const Mpls::FibVia toB6{IpGenAddr("fe80::b"), toB.intf};
  isis.neighbourIs(toB6, b);
  // IPv6 adjacencies have ids of their own, so this 77 stands beside the IPv4 adjacency 77 and
  // does not replace it.
  fib.adjacencyIs(Testbed::Fib::ipv6Id(77), {toB6});
  isis.prefixSegmentIs({q6}, {.sid = {608}, .routerId = d});
  isis.routeIs({q6}, Testbed::Fib::ipv6Id(77));
  isis.adjacencySegmentIs({{362145, true}, true}, {.owner = a, .isLocal = true, .nexthop = {toB6}, .neighbour = b});
  tell("D and the link to B get segments for IPv6.");

  const auto lowDelay = central<FlexAlgo::Config>("te/flexalgo/config")->definitionIs(128);
  lowDelay->colorIs(100);
  lowDelay->colorDefinedIs(true);
  // The algorithm is part of the key, so this segment stands beside the plain one for the same
  // prefix. Index 108 is label 18108 at A and 61108 at C, while index 8 keeps leading over B.
  isis.prefixSegmentIs({q, 128}, {.sid = {108}, .routerId = d});
  isis.routeIs({q, 128}, {81});
  tell("By algorithm 128, which has colour 100, the way to D leads over C.");

  // Index 900 fits A's block and gives 18900, but C's block ends with index 499, so there is no
  // segment label that C would take.
  isis.prefixSegmentIs({r}, {.sid = {900}, .flags = Memtab::SegmentRouting::PrefixSegmentInfo::kProxy, .routerId = d});
  isis.routeIs({r}, {81});
  tell("A mapping server gives 198.51.100.9, behind C, the index 900: too high for C.");
  config->srProxySegDefaultPopIs(true);
  tell("The operator has such labels popped.");
}

void SrStory::stitching() {
  ldp.neighbourIs(toC.nextHop, Testbed::Ldp::peer(3));
  ldp.runningIs(true);
  // For this prefix C has no label by segment routing, so a packet that comes in with 18900 can go
  // on to C under 309.
  ldp.peerLabelIs(Testbed::Ldp::peer(3), r, 309);
  fib.routeIs(r, {81});
  tell("C speaks LDP, and takes packets to 198.51.100.9 under label 309.");
  // No peer has given LDP a label for D. What B takes is the segment label 18008, so 108 has to be
  // joined to that.
  ldp.localLabelIs(q, 108);
  tell("LDP takes packets to D under label 108.");

  const Mpls::FibVia border{IpGenAddr("203.0.113.9"), IntfId("Ethernet3")};
  const IpGenPrefix beyond("198.51.100.7/32");
  // A itself is named as the router of this segment, so index 7 is label 18007 here, though the
  // prefix lies further on, behind a BGP peer.
  isis.prefixSegmentIs({beyond}, {.sid = {7}, .routerId = a});
  bgp.peerLabelIs(border.nextHop, beyond, 5200);
  bgp.lu.viaSetIs(41, {border});
  bgp.lu.viaSetOfIs(beyond, 41);
  tell("198.51.100.7 has index 7, and lies beyond the BGP peer 203.0.113.9, which wants label 5200.");
  // The flag marks the prefix as one that comes from IS-IS segment routing. It is written before
  // the label and in the same step, so the agent finds both together.
  bgp.lu.bindings->localLbtFecLabelSetFlagsIs({q, {.fecSrcProtoIsisSr = true}});
  bgp.lu.localLabelIs(q, 5108);
  tell("BGP takes packets to D under label 5108.");
}

void SrStory::segmentsOfOspf() {
  isis.disable();
  ldp.runningIs(false);
  // The adjacencies 77 and 81 are used again with new blocks: index 8 is now 24008 at A and 25008
  // at B. C gets no block, so index 900, which is 24900 at A, has no segment label beyond.
  ospf.enable(Igp::ospf(1), {24000, 1000});
  ospf.neighbourIs(toB, Igp::ospf(2));
  ospf.neighbourIs(toC, Igp::ospf(3));
  ospf.globalBlockIs(Igp::ospf(2), {25000, 1000});
  ospf.prefixSegmentIs({q}, {.sid = {8}});
  ospf.routeIs({q}, {77});
  ospf.prefixSegmentIs({r}, {.sid = {900}, .flags = Memtab::SegmentRouting::PrefixSegmentInfo::kProxy});
  ospf.routeIs({r}, {81});
  ospf.adjacencySegmentIs({{362146, true}},
                          {.owner = Igp::ospf(1), .isLocal = true, .nexthop = {toB}, .neighbour = Igp::ospf(2)});
  tell("OSPF takes over from IS-IS and LDP, with the SRGB 24000/1000. B has 25000/1000, C none.");
  // C's label 309 was not deleted when LDP stopped, so it counts again as soon as LDP runs.
  ldp.runningIs(true);
  tell("LDP comes back.");
  config->mplsRoutingIs(false);
  tell("The operator switches MPLS off.");
}

}  // namespace

int main() {
  SrStory story;
  story.start();
  story.config->mplsRoutingIs(true);
  story.step("The agent starts, and the operator switches MPLS on.", 10);
  story.segmentsOfIsis();
  story.optimizations();
  story.otherSegments();
  story.stitching();
  story.segmentsOfOspf();
}
