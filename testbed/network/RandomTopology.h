#pragma once
#include <random>

#include "testbed/network/Topology.h"

namespace Testbed {

// What a random network may have, beside a ring with chords and parallel links, equal and unequal metrics and SRGBs, a
// node segment for each router with any flags, and local and global adjacency segments in both directions of each link.
// At no time do two segments have one label.
struct Variety {
  size_t minRouters = 4, maxRouters = 8;
  Mpls::Protocol igp = Mpls::Protocol::isis;  // OSPF has neither IPv6 nor a flexible algorithm
  bool ipv6 = true;
  bool flexAlgo = true;
  bool anycast = true;
  bool proxies = true;
  bool labelValues = true;    // as SIDs of global segments
  bool missingLabels = true;  // SRGBs that are too small or absent, node segments that are withdrawn
  bool costlyTwins = false;   // ring links that a flexible algorithm shuns have a parallel one that is no better
  bool protection = false;    // fast reroute is on, and most segments want it
};

Topology randomTopology(std::mt19937& random, const Variety& variety = {});
// Changes one thing of any kind. Routers stay, and links keep their ends.
void changeAtRandom(Topology& topology, std::mt19937& random, const Variety& variety = {});

}  // namespace Testbed
