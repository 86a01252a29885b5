#pragma once
#include "testbed/network/Network.h"

// Plays the hardware of all routers: sends a packet through the published LFIBs, tunnel tables and FIBs, by RFC 8660,
// along every equal-cost branch.
//
// Label 3 is never put on. Labels 0 and 2 and an IP-lookup via are popped, and the same router reads the next label. A
// via on an adjacency of the FIB stands for all its next hops. Into a TI-LFA tunnel: first the route's action, then the
// labels of the tunnel's via, or of its backup via when the failure blocks that one.
namespace Testbed {

// The top is last.
using Labels = std::vector<uint32_t>;

// A label of a service, such as a VPN. No router of the network has a route for it.
inline constexpr uint32_t kServiceLabel = 999'999;

// One way that a packet may go.
struct Branch {
  struct Leg {
    Hop hop;
    Labels labels;  // on the wire
    bool backup = false;
  };
  enum class End {
    arrived,  // no label is left, or the service's is on top
    noRoute,  // the router has no route for the top label
    lost,     // it was sent into the failure, or over a link that is down
    loop,     // a router has seen the same labels twice, or it never ends
    broken,   // the router's tables name something that doesn't exist
  };

  std::vector<Leg> legs;
  End end = End::arrived;
  Node at = 0;    // where it ends
  Labels labels;  // and with what

  size_t backups() const;
};
// "R0 -Ethernet1 16002/999999-> R1 ...: arrived at R2 with 999999"
std::ostream& operator<<(std::ostream& out, const Branch& branch);

// A packet reaches a router with these labels. Nobody has been told of the failure.
std::vector<Branch> walk(const Network& network, Node at, const Labels& labels, const Failure& failure = {});
// A router sends a packet with these labels into one of its tunnels.
std::vector<Branch> walk(const Network& network, Node at, const Tunnel::TunnelTable::SrTunnelTableEntry& tunnel,
                         const Labels& labels, const Failure& failure = {});

}  // namespace Testbed
