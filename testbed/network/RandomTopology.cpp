/*
 * Draws a network by dice, or makes a random change to one. A Designer works directly on the
 * caller's topology: drawAll() lays routers, then links with their adjacency segments, then prefix
 * segments, while changeAny() picks one kind of change. New SIDs are checked against the segments
 * already stored, so each segment must be in the topology before the next one is drawn. The
 * Variety decides which features may turn up.
 */
#include "testbed/network/RandomTopology.h"

#include <algorithm>

#include "testbed/random/Dice.h"

namespace Testbed {
namespace {

using Mpls::SegmentRouting::FrrProtectionMode;
using Mpls::SegmentRouting::PfxSegmentFlags;
using Mpls::SegmentRouting::SegmentIdentifier;
using Zonet::AddressFamily;

// There are few more numbers than segments, so that one that is given up soon means something else.
constexpr uint32_t kGlobalSids = 160, kLocalSids = 48;
// Indexes run from 0 to 159, local labels from 5000 to 5047 and global label values from 7000 to
// 7159, so the kinds don't collide.
constexpr uint32_t kFirstLocalLabel = 5000, kFirstGlobalLabel = 7000, kUsualSrgb = 16000;
// Other links cost 10 or 20, so even four of them in a row, at most 80, beat a costly one.
constexpr uint32_t kCostly = 100;  // a metric

struct Designer : Dice {
  auto& anyOf(auto& all) { return all[below(all.size())]; }
  Node anyNode() { return below(topology.routers.size()); }

  uint32_t metric() { return oneIn(6) ? kCostly : 10 * (1 + below(2)); }
  Mpls::LabelRange srgb(Node node) {
    if (variety.missingLabels && oneIn(12)) return {};
    // A short block leaves the higher indexes without a label at this router.
    const uint32_t size = variety.missingLabels && oneIn(6) ? 1 + below(kGlobalSids) : kGlobalSids;
    if (oneIn(2)) return {kUsualSrgb, size};
    // The shift by 0 to 3 gives one index different labels at different routers. Router 2 with its
    // own block and a shift of 3 starts at 102003, so index 5 is 102008 there.
    return {(oneIn(3) ? kUsualSrgb : 100'000 + 1000 * static_cast<uint32_t>(node)) + below(4), size};
  }
  PfxSegmentFlags flags() { return {.explicitNull = oneIn(3), .noPhp = oneIn(2)}; }
  FrrProtectionMode protection() {
    if (!variety.protection || oneIn(8)) return FrrProtectionMode::none;
    return oneIn(2) ? FrrProtectionMode::node : FrrProtectionMode::link;
  }

  // A local label must differ from the prefix SIDs and from the adjacency SIDs of its own router,
  // so two routers may both use 5003. Without localTo the SID must be new to the whole topology.
  bool isFree(SegmentIdentifier sid, std::optional<Node> localTo) const {
    return std::none_of(topology.prefixSegments.begin(), topology.prefixSegments.end(),
                        [&](const auto& segment) { return segment.sid == sid; }) &&
           std::none_of(topology.adjacencySegments.begin(), topology.adjacencySegments.end(), [&](const auto& segment) {
             return segment.key.sid == sid && (!localTo || segment.hop.from == localTo);
           });
  }
  SegmentIdentifier globalSid() {
    // The kind is drawn once, and only the number again. This never returns when all 160 of the
    // kind are taken, so the topology must stay small enough.
    for (const bool isValue = variety.labelValues && oneIn(8);;)
      if (const SegmentIdentifier sid{(isValue ? kFirstGlobalLabel : 0) + below(kGlobalSids), isValue}; isFree(sid, {}))
        return sid;
  }
  SegmentIdentifier localSid(Node owner) {
    while (true)
      if (const SegmentIdentifier sid{kFirstLocalLabel + below(kLocalSids), true}; isFree(sid, owner)) return sid;
  }

  // Also redraws a stored segment. That still holds its old SID while the new one is sought, so
  // the two differ. isLocal comes first, as it decides the range.
  void draw(Topology::AdjacencySegment& segment) {
    segment.isLocal = !oneIn(4);
    segment.key.sid = segment.isLocal ? localSid(segment.hop.from) : globalSid();
    segment.overFib = oneIn(2);
    segment.protection = protection();
  }
  void drawOriginators(Topology::PrefixSegment& segment) {
    segment.originators.clear();
    // One router may be drawn twice, so there are at most three originators, and with zero draws
    // none.
    for (uint32_t n = below(4); n > 0; --n) segment.originators[anyNode()] = flags();
  }

  void addLink(Node a, Node b) {
    const size_t link = topology.links.size();
    topology.links.push_back({a, b, metric(), metric()});
    // Gives one segment for each direction and address family: two for IPv4 alone, four with IPv6.
    for (const Hop& hop : {Hop{link, a, b}, Hop{link, b, a}})
      for (const AddressFamily af : families) {
        Topology::AdjacencySegment segment{hop, {.isIpv6 = af == AddressFamily::ipv6}};
        draw(segment);
        topology.adjacencySegments.push_back(segment);
      }
  }
  void addNodeSegment(Node node, AddressFamily af, uint8_t algorithm) {
    topology.prefixSegments.push_back({.key = {Topology::loopback(node, af), algorithm},
                                       .sid = globalSid(),
                                       .originators = {{node, flags()}},
                                       .loopback = true,
                                       .protection = protection()});
  }
  void addOtherSegment(AddressFamily af, bool proxy) {
    // The count grows with each segment, so the third byte, the last that the prefix length
    // covers, tells these prefixes apart. It would repeat after 256.
    const auto number = static_cast<uint8_t>(topology.prefixSegments.size());
    const Zonet::IpGenAddr address =
        af == AddressFamily::ipv4 ? Zonet::IpGenAddr(af, {198, 51, number}) : Zonet::IpGenAddr(af, {0xfd, 0, number});
    Topology::PrefixSegment segment{.key = {{address, 24}}, .sid = globalSid(), .proxy = proxy};
    segment.protection = protection();
    drawOriginators(segment);
    topology.prefixSegments.push_back(segment);
  }

  void drawAll() {
    const size_t count = variety.minRouters + below(variety.maxRouters - variety.minRouters + 1);
    for (Node node = 0; node < count; ++node) topology.routers.push_back({srgb(node), !oneIn(6), variety.protection});
    // A ring, so that every router can be reached. Link n starts at router n, which the next loop
    // relies on.
    for (Node node = 0; node < count; ++node) addLink(node, (node + 1) % count);
    for (Node node = 0; variety.costlyTwins && node < count; ++node) {
      if (topology.links[node].flexAlgoMetric != kCostly) continue;
      addLink(node, (node + 1) % count);
      // The twin must cost the same as the first link, so that flex-algo has two equal ways over
      // this pair.
      topology.links.back().flexAlgoMetric = kCostly;
    }
    for (uint32_t chords = below(5); chords > 0; --chords) {
      const Node a = anyNode();
      // The offset runs from 1 to count - 1, so a link never leads back to its own router: with 5
      // routers and a = 3, b is 4, 0, 1 or 2. Offset 1 doubles a link of the ring.
      addLink(a, (a + 1 + (oneIn(3) ? 0 : below(count - 1))) % count);
    }
    for (const AddressFamily af : families) {
      for (Node node = 0; node < count; ++node) {
        addNodeSegment(node, af, 0);
        if (isIsis && variety.flexAlgo && (variety.protection || oneIn(2)))
          addNodeSegment(node, af, Topology::kFlexAlgo);
      }
      for (size_t i = 0; variety.anycast && i < 2; ++i) addOtherSegment(af, false);
      // Six in all: six for one family, or three for each of two.
      for (size_t i = 0; variety.proxies && i < 6 / families.size(); ++i) addOtherSegment(af, true);
    }
  }

  void change(Topology::PrefixSegment& segment) {
    if (oneIn(4)) {
      segment.sid = globalSid();
    } else if (variety.protection && oneIn(2)) {
      segment.protection = protection();
    } else if (!segment.loopback) {
      drawOriginators(segment);
      if (variety.anycast && variety.proxies && oneIn(4)) segment.proxy = !segment.proxy;
    } else if (variety.missingLabels && oneIn(4)) {
      // Nobody announces the loopback until a later change takes the branch below.
      segment.originators.clear();
    } else {
      // The segment doesn't name its router, so the loopback address has to tell. This draws new
      // flags, or brings back an originator that was cleared.
      for (Node node = 0; node < topology.routers.size(); ++node)
        if (segment.key.prefix == Topology::loopback(node, segment.key.prefix.af()))
          segment.originators[node] = flags();
    }
  }

  void changeAny() {
    const Node node = anyNode();
    Topology::Link& link = anyOf(topology.links);
    switch (below(10)) {
      case 0:
        link.up = !link.up;
        break;
      case 1:
        // The field up is not given, so it returns to its default, as for a new link.
        link = {link.a, link.b, metric(), metric()};
        break;
      case 2:
      case 3:
        topology.routers[node].srgb = srgb(node);
        break;
      case 4:
        topology.routers[node].inFlexAlgo = !oneIn(3);
        break;
      case 5:
        draw(anyOf(topology.adjacencySegments));
        break;
      case 6:
        swapSids();
        break;
      default:
        change(anyOf(topology.prefixSegments));
    }
  }
  // Between two prefixes, and between two links of a router.
  void swapSids() {
    Topology::PrefixSegment& prefix = anyOf(topology.prefixSegments);
    // Both picks may be the same segment, and then nothing changes. A swap keeps SIDs unique
    // without a search.
    std::swap(prefix.sid, anyOf(topology.prefixSegments).sid);
    Topology::AdjacencySegment& one = anyOf(topology.adjacencySegments);
    for (Topology::AdjacencySegment& other : topology.adjacencySegments)
      if (other.hop.from == one.hop.from && other.isLocal == one.isLocal && oneIn(2))
        return std::swap(one.key.sid, other.key.sid);
  }

  Topology& topology;
  const Variety& variety;
  const bool isIsis = variety.igp == Mpls::Protocol::isis;
  const std::vector<AddressFamily> families =
      isIsis && variety.ipv6 ? std::vector{AddressFamily::ipv4, AddressFamily::ipv6} : std::vector{AddressFamily::ipv4};
};

}  // namespace

Topology randomTopology(std::mt19937& random, const Variety& variety) {
  Topology topology{.igp = variety.igp};
  Designer{{random}, topology, variety}.drawAll();
  return topology;
}

// Needs a topology that has routers, links and both kinds of segments, since one of each may be
// picked. A wider variety than it was drawn with can bring in features that it didn't have.
void changeAtRandom(Topology& topology, std::mt19937& random, const Variety& variety) {
  Designer{{random}, topology, variety}.changeAny();
}

}  // namespace Testbed
