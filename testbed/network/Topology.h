#pragma once
#include <map>
#include <optional>
#include <vector>

#include "platform/mpls/sr/Status.h"

namespace Testbed {

// A router of a network, by its place in the topology.
using Node = size_t;

// One direction of a link.
struct Hop {
  size_t link = 0;
  Node from = 0, to = 0;
  auto operator<=>(const Hop&) const = default;

  // Both ends of link 0 are "Ethernet1", and so on.
  Zonet::IntfId intf() const;
  // How `from` knows it.
  Mpls::FibVia via(Zonet::AddressFamily af) const;
};

// A link or a router that has just failed. The default: nothing has.
struct Failure {
  std::optional<size_t> link;
  std::optional<Node> node;

  bool blocks(const Hop& hop) const { return hop.link == link || hop.from == node || hop.to == node; }
};

// A network that runs segment routing, as its designer has drawn it. It knows nothing of agents.
struct Topology {
  static constexpr uint8_t kFlexAlgo = 128;
  static constexpr uint16_t kInstance = 9;

  struct Router {
    Mpls::LabelRange srgb;  // empty: it advertises none
    bool inFlexAlgo = true;
    bool fastReroute = false;
  };
  struct Link {
    Node a = 0, b = 0;
    uint32_t metric = 10, flexAlgoMetric = 10;
    bool up = true;  // as far as the IGP knows
  };
  struct PrefixSegment {
    Mpls::SegmentRouting::PrefixAlgoKey key;
    Mpls::SegmentRouting::SegmentIdentifier sid;
    // Several: anycast. None: the segment is not advertised.
    std::map<Node, Mpls::SegmentRouting::PfxSegmentFlags> originators;
    bool loopback = false;  // with a single originator it is a node segment
    bool proxy = false;     // the originators have the prefix, and a mapping server gives it the SID
    Mpls::SegmentRouting::FrrProtectionMode protection = Mpls::SegmentRouting::FrrProtectionMode::none;
  };
  // It is advertised while its link is up.
  struct AdjacencySegment {
    Hop hop;
    Mpls::SegmentRouting::AdjacencySegmentKey key;
    bool isLocal = true;
    bool overFib = false;  // its owner names an adjacency of the FIB as well as the next hop
    Mpls::SegmentRouting::FrrProtectionMode protection = Mpls::SegmentRouting::FrrProtectionMode::none;
  };

  Mpls::RouterId routerId(Node node) const;
  static Zonet::IpGenPrefix loopback(Node node, Zonet::AddressFamily af);
  // Over all links of the router that are up.
  std::vector<Hop> hopsFrom(Node node) const;
  // The link that is behind an interface of the router, up or not.
  std::optional<Hop> hopOver(Node node, Zonet::IntfId intf) const;

  Mpls::Protocol igp = Mpls::Protocol::isis;
  std::vector<Router> routers;
  std::vector<Link> links;
  std::vector<PrefixSegment> prefixSegments;
  std::vector<AdjacencySegment> adjacencySegments;
};

// For the message of a test that has failed.
std::ostream& operator<<(std::ostream& out, const Topology& topology);

}  // namespace Testbed
