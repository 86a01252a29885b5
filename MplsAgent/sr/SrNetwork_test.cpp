// Random networks whose routers each run the agent. Whatever has changed or crashed, packets must go where RFC 8660
// sends them: the judge works that out from the topology alone.
#include <gmock/gmock.h>

#include "platform/kiv/value/Text.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "testbed/Seeds.h"
#include "testbed/network/PacketWalk.h"
#include "testbed/network/RandomTopology.h"
#include "testbed/network/ShortestPaths.h"
#include "testbed/random/Dice.h"

namespace Testbed {
namespace {

using Mpls::LFib::Source;
using PrefixSegment = Topology::PrefixSegment;
using AdjacencySegment = Topology::AdjacencySegment;
using Label = std::optional<uint32_t>;
using Cases = std::set<std::string_view>;

Lines texts(const std::vector<Branch>& branches) {
  Lines result;
  for (const Branch& branch : branches) result.insert(text(branch));
  return result;
}

// What a router does with the packets of a segment.
struct Forwarding {
  // Empty if the router takes no packets under a label for the segment, as for its own prefix with
  // PHP or an index beyond its SRGB.
  Label in;
  std::vector<std::pair<Hop, uint32_t>> out;  // 3: without a label
  bool lookedUp = false;
  Source source{};

  // A label alone makes no route: without a lookup there must also be a next hop to send to.
  bool hasRoute() const { return in && (lookedUp || !out.empty()); }
};

// Computes from the topology what each router should do with each segment, and compares that with
// the routes, tunnels and bindings that the agents have written and with the ways that packets
// take through them. The shortest paths are worked out when a Judge is made, so a change of
// topology calls for a new one. Special cases that come up are noted in `met`.
class Judge {
 public:
  Judge(const Network& network, Cases& met) : network_(network), topology_(network.topology), met_(met) {}

  // After a crash, tunnels that are no longer wanted stand for a minute.
  void judge(bool leftovers) const {
    for (Node node = 0; node < network_.size(); ++node) {
      SCOPED_TRACE(text("R", node));
      Lines routes;
      size_t tunnels = 0;
      for (const PrefixSegment& segment : topology_.prefixSegments) {
        SCOPED_TRACE(buildFec(segment.key).stringValue());
        judgeLabel(segment, node, buildFec(segment.key), routes);
        tunnels += judgeTunnel(segment, node, leftovers);
        judgeBindings(segment, node);
      }
      for (const AdjacencySegment& segment : topology_.adjacencySegments) judgeLabel(segment, node, {}, routes);
      // Compares the whole set, so a route too many fails just as a missing one does. judgeLabel()
      // has gathered the expected lines, and routesOf() must word its own in the same way.
      EXPECT_THAT(routesOf(network_[node].router), testing::ContainerEq(routes));
      if (!leftovers) {
        EXPECT_EQ(network_[node].srTunnels->entrys() + network_[node].flexAlgoTunnels->entrys(), tunnels);
      }
      if (testing::Test::HasFailure()) return;
    }
  }

 private:
  bool isIsis() const { return topology_.igp == Mpls::Protocol::isis; }

  Label labelOf(Node node, Mpls::SegmentRouting::SegmentIdentifier sid) const {
    const Mpls::LabelRange& srgb = topology_.routers[node].srgb;
    // A SID is either the label itself or an index into the router's SRGB. With base 1000 and size
    // 100, index 5 gives 1005 and index 100 gives nothing, as the last label is 1099.
    return sid.isValue ? Label(sid.number) : sid.number < srgb.size ? Label(srgb.base + sid.number) : Label();
  }

  // What a neighbour has to be sent; nothing when it is left out.
  Label labelFor(const PrefixSegment& segment, Node node) const {
    const auto own = segment.originators.find(node);
    // Ahead of the test for an SRGB, because the originator of a proxy segment is sent packets
    // without a label even if it has no SRGB.
    if (own != segment.originators.end() && segment.proxy) return 3;
    if (topology_.routers[node].srgb.size == 0) return {};
    if (own == segment.originators.end()) return labelOf(node, segment.sid);
    // Explicit null counts only together with noPhp: a neighbour with explicitNull alone is sent
    // no label.
    if (!own->second.noPhp) return 3;
    if (!own->second.explicitNull) return labelOf(node, segment.sid);
    met_.insert("explicit null");
    return segment.key.prefix.af() == Zonet::AddressFamily::ipv4 ? 0 : 2;
  }

  Forwarding forwarding(const PrefixSegment& segment, Node node) const {
    const bool ipv4 = segment.key.prefix.af() == Zonet::AddressFamily::ipv4;
    Forwarding result{labelOf(node, segment.sid)};
    result.source = !isIsis() ? Source::ospfSrV4Prefix : ipv4 ? Source::isisSrV4Prefix : Source::isisSrV6Prefix;
    if (const auto own = segment.originators.find(node); own != segment.originators.end()) {
      // For the router's own label explicit null wins whether or not noPhp is set, unlike in
      // labelFor(). With neither flag the router has no route for the segment, since its
      // neighbours have already popped the label.
      if (own->second.explicitNull)
        result.in = ipv4 ? 0 : 2;
      else if (!own->second.noPhp)
        result.in.reset();
      // What the IGP says of the prefix holds for all its algorithms.
      result.lookedUp = network_[node].igp.tables->srRoute(segment.key.prefix).popAndLookup;
      return result;
    }
    const auto hops = (segment.key.algorithm ? flexAlgoPaths_ : paths_).nextHops(node, originatorsOf(segment));
    // A neighbour that has no label for the segment is left out, and the remaining next hops carry
    // all the traffic.
    for (const Hop& hop : hops)
      if (const Label label = labelFor(segment, hop.to)) result.out.emplace_back(hop, *label);
    if (!result.out.empty() && result.out.size() < hops.size()) met_.insert("a next hop left out");
    // Applies only once every next hop has been left out; a single usable one is enough to rule it
    // out. The source changes along with it, by which judgeTunnel() knows that no tunnel is
    // wanted.
    if (result.out.empty() && segment.proxy && network_[node].router.config->srProxySegDefaultPop()) {
      for (const Hop& hop : hops) result.out.emplace_back(hop, 3);
      result.source = proxySource();
      if (result.hasRoute()) met_.insert("default pop");
    }
    return result;
  }
  Source proxySource() const { return isIsis() ? Source::isisProxySegment : Source::ospfProxySegment; }

  Forwarding forwarding(const AdjacencySegment& segment, Node node) const {
    Forwarding result{labelOf(node, segment.key.sid)};
    result.source = !isIsis()            ? Source::ospfSrV4Adjacency
                    : segment.key.isIpv6 ? Source::isisSrV6Adjacency
                                         : Source::isisSrV4Adjacency;
    // While the link is down `out` stays empty, so hasRoute() is false on every router, not just
    // at the end of the link.
    if (!topology_.links[segment.hop.link].up) return result;
    if (node == segment.hop.from) result.out.emplace_back(segment.hop, 3);
    // Only the router at the near end knows a local segment. The packets of a global one are first
    // led to that router along the shortest paths, each neighbour being sent the label from its
    // own SRGB.
    if (segment.isLocal) return result;
    for (const Hop& hop : paths_.nextHops(node, {segment.hop.from}))
      if (const Label label = labelOf(hop.to, segment.key.sid)) result.out.emplace_back(hop, *label);
    return result;
  }

  // All ways of a packet that has the segment's label of its router on top of the service's.
  void expectWays(const auto& segment, Branch packet, std::vector<Branch>& ways) const {
    const Forwarding here = forwarding(segment, packet.at);
    // The packet ends here in both cases. With a lookup the segment's label is popped and the
    // service's remains; without a route the packet keeps its labels and counts as lost.
    if (!here.hasRoute() || here.lookedUp) {
      if (here.hasRoute()) packet.labels.pop_back(), met_.insert("looked up");
      packet.end = here.hasRoute() ? Branch::End::arrived : Branch::End::noRoute;
      return ways.push_back(packet);
    }
    if (here.out.size() > 1) met_.insert("equal costs");
    for (const auto& [hop, label] : here.out) {
      Branch next{packet.legs, Branch::End::arrived, hop.to, {kServiceLabel}};
      // The leg shows the labels on the wire, so an explicit null of 0 or 2 appears in it,
      // although the packet that arrives is left with the service label alone.
      next.legs.push_back({hop, label == 3 ? Labels{kServiceLabel} : Labels{kServiceLabel, label}});
      // Labels 0, 2 and 3 end the segment at the next router; any higher one is looked up there in
      // the same manner.
      if (label <= 3) {
        ways.push_back(next);
      } else {
        next.labels.push_back(label);
        expectWays(segment, next, ways);
      }
    }
  }
  Lines expectedWays(const auto& segment, Node node) const {
    std::vector<Branch> ways;
    // Takes for granted that the router has a label for the segment: both callers have checked
    // hasRoute() before.
    expectWays(segment, {.at = node, .labels = {kServiceLabel, *forwarding(segment, node).in}}, ways);
    return texts(ways);
  }

  void judgeLabel(const auto& segment, Node node, const Mpls::FwdEqvClass& fec, Lines& routes) const {
    const Forwarding here = forwarding(segment, node);
    if (!here.hasRoute()) return;
    routes.insert(text(here.lookedUp ? "decap " : "transit ", *here.in, " ", here.source, " ", fec));
    EXPECT_THAT(texts(walk(network_, node, {kServiceLabel, *here.in})),
                testing::ContainerEq(expectedWays(segment, node)))
        << "label " << *here.in;
  }

  // True when there has to be one.
  bool judgeTunnel(const PrefixSegment& segment, Node node, bool leftovers) const {
    const Forwarding here = forwarding(segment, node);
    // A router that looks the packet up itself needs no tunnel, and neither does a route that
    // exists only through the default pop.
    const bool wanted = here.hasRoute() && !here.lookedUp && here.source != proxySource();
    const auto tunnel = network_[node].tunnelTo(segment.key);
    // With leftovers a tunnel that is no longer wanted may still stand, but a wanted one must be
    // there in either case.
    if (wanted || !leftovers) {
      EXPECT_EQ(tunnel.has_value(), wanted);
    }
    if (!wanted || !tunnel) return wanted;
    // The tunnel is given the service label alone and has to push the rest, so its packets must
    // take the same ways as those that come in with the segment's label.
    EXPECT_THAT(texts(walk(network_, node, *tunnel, {kServiceLabel})),
                testing::ContainerEq(expectedWays(segment, node)))
        << "the tunnel";
    if (tunnel->via[0].intf.kind() == Zonet::IntfId::Kind::fecId) met_.insert("a tunnel over the FIB's adjacency");
    return true;
  }

  // What a router sends, its neighbour has published as its own.
  void judgeBindings(const PrefixSegment& segment, Node node) const {
    const char* name = !isIsis() ? "ospf" : segment.key.prefix.af() == Zonet::AddressFamily::ipv4 ? "isisV4" : "isisV6";
    for (const auto& [hop, label] : forwarding(segment, node).out) {
      const auto bindings =
          network_[hop.to].router.shared<CommonLibMemtab::LabelBindingTable>(text("mpls/labelBindingTables/", name));
      // Label 3 isn't looked for, since it is also sent to neighbours that needn't have published
      // a binding, as with the default pop.
      EXPECT_TRUE(label == 3 || bindings->localLbtLabelHas({buildFec(segment.key), {label}})) << "R" << hop.to;
    }
  }

  Lines routesOf(const Router& router) const {
    Lines routes;
    for (const auto& lfib : {router.transit, router.decap})
      for (const Mpls::LfibRoute& route : lfib->lfibRoute())
        routes.insert(
            text(lfib == router.decap ? "decap " : "transit ", route.routeKey, " ", route.source, " ", route.fec));
    if (router.transit->extFecVias()) met_.insert("a route over the FIB's adjacency");
    return routes;
  }

  const Network& network_;
  const Topology& topology_;
  Cases& met_;
  const ShortestPaths paths_{topology_}, flexAlgoPaths_{topology_, Topology::kFlexAlgo};
};

// What must hold at every moment, also while the network converges and agents come back.
class Watchman {
 public:
  explicit Watchman(Network& network) : network_(network), routers_(network.size()) {}

  // Links are added and never taken out. While the network converges, a router may still use a
  // label for the link that it stood for earlier, and that must not count as an error.
  void handleTopology() {
    for (const AdjacencySegment& segment : network_.topology.adjacencySegments)
      if (segment.isLocal) routers_[segment.hop.from].links[segment.key.sid.number].insert(segment.hop.link);
  }

  void handleTurn(Node node) {
    const Network::Member& member = network_[node];
    Seen& seen = routers_[node];
    const Mpls::LfibStatus& lfib = *member.router.transit;
    if (changed(seen.lfib, lfib.lfibRouteControl().sequence() + lfib.viaSetControl().sequence() +
                               lfib.mplsViaControl().sequence() + lfib.extFecViaControl().sequence())) {
      // A route that is about to leave the output may lead to a via set that has been rewritten for other routes.
      for (const auto& [label, links] : seen.links) {
        // Passes over labels that the IGP no longer names, whose routes are the ones about to
        // leave.
        if (!hasSegment(member, label)) continue;
        // Losing the packet is allowed for the moment, hence the test for no legs. Sending it over
        // a link that never belonged to the label is not.
        for (const Branch& branch : walk(network_, node, {label}))
          EXPECT_TRUE(branch.legs.empty() || links.contains(branch.legs[0].hop.link)) << label << ": " << branch;
      }
    }
    if (changed(seen.tunnels,
                member.srTunnels->entryControl().sequence() + member.flexAlgoTunnels->entryControl().sequence())) {
      // Between two looks a tunnel may come or go, but an id that is in both must lead to the same
      // end: whoever holds the id would otherwise have its packets sent elsewhere without notice.
      const Ends before = std::exchange(seen.ends, endsOf(member));
      for (const auto& [id, end] : seen.ends)
        EXPECT_TRUE(!before.contains(id) || before.at(id) == end)
            << "R" << node << ": " << id << " now ends at " << end;
    }
  }

  static bool hasSegment(const Network::Member& member, uint32_t label) {
    const auto& status = member.igp.status;
    return status->adjacencySegmentHas({{label, true}, false}) || status->adjacencySegmentHas({{label, true}, true});
  }

  using Ends = std::map<Tunnel::TunnelTable::TunnelId, Mpls::FwdEqvClass>;
  static Ends endsOf(const Network::Member& member) {
    Ends ends;
    for (const auto& entry : member.srTunnels->entry()) ends[entry.tunnelId] = entry.tep;
    // The endpoint of these tunnels is a bare prefix, so the algorithm is taken from the id.
    // Otherwise tunnels to one prefix under different algorithms would seem to have the same end.
    for (const auto& entry : member.flexAlgoTunnels->entry())
      ends[entry.tunnelId] = Mpls::FwdEqvClass::prefixAlgoFec(entry.tep, entry.tunnelId.extractFlexAlgoId());
    return ends;
  }

 private:
  struct Seen {
    std::map<uint32_t, std::set<size_t>> links;  // that each local adjacency label has ever had
    Ends ends;
    uint64_t lfib = 0, tunnels = 0;
  };
  static bool changed(uint64_t& last, uint64_t now) { return std::exchange(last, now) != now; }

  Network& network_;
  std::vector<Seen> routers_;
};

// One random network with its life story: it is set up, then goes through rounds of changes,
// events and crashes, and is judged after each. The Watchman looks on after every turn in between.
// All choices are drawn from the one generator, in an order that the code fixes, so another draw
// anywhere shifts all that follow.
class Trial : Dice {
 public:
  Trial(std::mt19937& numbers, Mpls::Protocol igp, Cases& met)
      : Dice{numbers}, variety_{.igp = igp}, network_(randomTopology(random, variety_)), met_(met) {
    // A crash falls between two turns of the agent, so it can strike while work done in slices is
    // only half finished. crashing_ is reset first, so that one request leads to one crash.
    network_.afterTurn = [this](Node node) {
      if (!testing::Test::HasFailure()) watchman_.handleTurn(node);
      if (crashing_ != node || !oneIn(10)) return;
      crashing_.reset();
      network_[node].router.crash();
      network_[node].router.start();
    };
    for (Node node = 0; node < network_.size(); ++node) {
      // Half of the routers get very small slices, which spreads their walks over many turns and
      // lets other changes come in between.
      network_[node].router.host.scheduler()->sliceIs(oneIn(2) ? 1 + below(5) : 1000);
      network_[node].fecIds.changeInPlace = oneIn(2);
      // One call changes each setting only by chance, so several are made to move the routers
      // further from their defaults.
      for (int i = 0; i < 4; ++i) reconfigure(network_[node]);
    }
  }

  void run() {
    // An agent must cope both with finding the network complete when it starts and with watching
    // it come up.
    const bool startsFirst = oneIn(2);
    if (startsFirst) network_.start();
    converge();
    if (!startsFirst) network_.start();
    judge(false);
    for (int round = 0; round < 6 && !testing::Test::HasFailure(); ++round) {
      const Node node = below(network_.size());
      for (uint32_t changes = below(5); changes > 0; --changes) changeAtRandom(network_.topology, random, variety_);
      reconfigure(network_[below(network_.size())]);
      SCOPED_TRACE(text("round ", round, ", the events at R", node));
      if (oneIn(4))
        convergeWhileCrashed(node);
      else
        convergeAfterEvents(node);
    }
  }

 private:
  void reconfigure(const Network::Member& member) {
    Mpls::Config& config = *member.router.config;
    if (oneIn(3)) member.hardware->lfibOptimizationSupportedIs(oneIn(2));
    if (oneIn(6)) member.hardware->tunnelFecIdConversionIs(oneIn(2));
    if (oneIn(2)) config.srProxySegDefaultPopIs(!oneIn(4));
    if (oneIn(6)) config.optimizeSrTunnelsIs(oneIn(2));
    if (oneIn(6)) config.optimizeLfibRoutesIs(oneIn(2));
  }

  void converge() {
    watchman_.handleTopology();
    network_.converge(random);
    // In one case of three another change follows and the whole is repeated, so the number of
    // changes in a row has no fixed limit.
    if (!oneIn(3)) return;
    // The next change overtakes this one.
    changeAtRandom(network_.topology, random, variety_);
    converge();
  }

  void convergeWhileCrashed(Node node) {
    SCOPED_TRACE("down after a crash");
    // Has to be read before the crash, for comparison with the tables after the restart. Tunnels
    // may have gone or been added meanwhile, but one that leads to the same end must have kept its
    // id.
    const Watchman::Ends before = Watchman::endsOf(network_[node]);
    network_[node].router.crash();
    converge();
    network_[node].router.start();
    judge(true);
    for (const auto& [id, end] : Watchman::endsOf(network_[node]))
      for (const auto& [earlierId, earlierEnd] : before)
        EXPECT_TRUE(end != earlierEnd || id == earlierId) << "the tunnel to " << end << " has another id";
  }

  // Each event may overtake the one before.
  void convergeAfterEvents(Node node) {
    Network::Member& member = network_[node];
    std::string events;
    bool crashed = false;
    do {
      // The value 7 matches none of the lines below, so such a pass adds no event and at most lets
      // the network converge.
      const uint32_t event = below(8);
      events += text(" ", event);
      if (event == 0) member.igp.disable();
      if (event == 1) member.router.config->mplsRoutingIs(false);
      if (event == 2) member.router.restart();
      if (event == 3) member.igp.status->nhIpTableIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
      if (event == 4) crashing_ = node;
      if (event == 5) member.router.crash(), member.router.start();
      if (event == 6) changeAtRandom(network_.topology, random, variety_), reconfigure(member);
      // Event 4 counts as a crash even if it never strikes, which only means that leftovers are
      // tolerated in the first judgement.
      crashed = crashed || event == 4 || event == 5;
      // In the other half of the passes nothing settles and MPLS may stay off, so that the next
      // event meets a router still busy with this one.
      if (oneIn(2)) converge(), member.router.config->mplsRoutingIs(true);
    } while (!oneIn(3));
    SCOPED_TRACE("events" + events);
    converge();
    // The last event may have switched MPLS off without the loop switching it on again, and the
    // judge expects every router to forward.
    member.router.config->mplsRoutingIs(true);
    network_.runFor(0.2);
    // Until here the crash asked for by event 4 could still strike. One during the judgement would
    // leave the agent too little time to recover.
    crashing_.reset();
    judge(crashed);
  }

  void judge(bool crashed) {
    // Gives the agents six seconds to settle. After a crash, surplus tunnels are let pass at
    // first; a minute later the same network is judged again, and then none may be left.
    network_.runFor(6);
    Judge(network_, met_).judge(crashed);
    if (crashed && !testing::Test::HasFailure()) {
      network_.runFor(60);
      Judge(network_, met_).judge(false);
    }
    if (testing::Test::HasFailure()) ADD_FAILURE() << network_.topology;
  }

  const Variety variety_;
  Network network_;
  // Must stay below network_, from which it is built; network_ in turn needs variety_ above it.
  Watchman watchman_{network_};
  std::optional<Node> crashing_;  // at one of its next turns
  Cases& met_;
};

void tryNetworks(Mpls::Protocol igp, uint32_t seeds) {
  Cases met;
  forEachSeed(seeds, [&](std::mt19937& random) { Trial(random, igp, met).run(); });
  // The list below guards against trials that pass because the special cases never arose. Other
  // seeds may well miss some of them, so it is checked for the usual ones only, over all their
  // networks together.
  if (!usualSeeds()) return;
  EXPECT_THAT(met, testing::UnorderedElementsAre("equal costs", "explicit null", "looked up", "a next hop left out",
                                                 "default pop", "a route over the FIB's adjacency",
                                                 "a tunnel over the FIB's adjacency"));
}

TEST(SrNetwork, IsisPacketsFollowTheirSegments) { tryNetworks(Mpls::Protocol::isis, 6); }
TEST(SrNetwork, OspfPacketsFollowTheirSegments) { tryNetworks(Mpls::Protocol::ospf, 12); }

}  // namespace
}  // namespace Testbed
