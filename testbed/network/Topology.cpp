/*
 * Derives names and addresses from the numbers of routers and links, lists the hops of a router,
 * and prints a topology for test messages. Since everything follows from the numbers, no address
 * has to be stored, and both ends of a link agree on it. Routers and links count from zero, but
 * interface names and address bytes from one.
 */
#include "testbed/network/Topology.h"

#include <ostream>

#include "platform/kiv/value/Text.h"

namespace Testbed {

using Zonet::AddressFamily;
using Zonet::IpGenAddr;

// Keeps zero out of the addresses. Numbers must stay below 255, as 255 would wrap around to 0.
static uint8_t byte(size_t number) { return static_cast<uint8_t>(number + 1); }

// Both ends of a link use the same interface name, so the link's number alone decides it: link 0
// is Ethernet1.
Zonet::IntfId Hop::intf() const { return Zonet::IntfId("Ethernet" + std::to_string(link + 1)); }

// The address belongs to the far end. For IPv4 it holds link and router, so link 2 to router 4
// ends in the bytes 3 and 5, and parallel links differ.
Mpls::FibVia Hop::via(AddressFamily af) const {
  if (af == AddressFamily::ipv4) return {IpGenAddr(af, {10, 0, byte(link), byte(to)}), intf()};
  // Link-local: a neighbour has the same address on parallel links.
  return {IpGenAddr(af, {0xfe, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, byte(to)}), intf()};
}

Zonet::IpGenPrefix Topology::loopback(Node node, AddressFamily af) {
  if (af == AddressFamily::ipv4) return Zonet::IpGenPrefix(IpGenAddr(af, {192, 0, 2, byte(node)}));
  return Zonet::IpGenPrefix(IpGenAddr(af, {0x20, 1, 0x0d, 0xb8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, byte(node)}));
}

// In IS-IS the last byte of the system ID tells the routers apart, in OSPF the IPv4 loopback
// serves as the ID. Both are distinct for each router as long as byte() does not wrap.
Mpls::RouterId Topology::routerId(Node node) const {
  if (igp == Mpls::Protocol::isis) return Mpls::RouterId::isis({{0, 0, 0, 0, 0, byte(node)}}, kInstance);
  return Mpls::RouterId::ospf(loopback(node, AddressFamily::ipv4).ipGenAddr());
}

// Parallel links give a hop each, in the order of their numbers, always seen from the given
// router.
std::vector<Hop> Topology::hopsFrom(Node node) const {
  std::vector<Hop> hops;
  for (size_t i = 0; i < links.size(); ++i) {
    const Link& link = links[i];
    if (link.up && (link.a == node || link.b == node)) hops.push_back({i, node, link.a == node ? link.b : link.a});
  }
  return hops;
}

// Unlike hopsFrom(), this also finds links that are down, so an interface named in a request still
// resolves. An interface that the router does not have gives nothing.
std::optional<Hop> Topology::hopOver(Node node, Zonet::IntfId intf) const {
  for (size_t i = 0; i < links.size(); ++i) {
    if (links[i].a != node && links[i].b != node) continue;
    const Hop hop{i, node, links[i].a == node ? links[i].b : links[i].a};
    if (hop.intf() == intf) return hop;
  }
  return {};
}

static std::ostream& operator<<(std::ostream& out, const Topology::PrefixSegment& segment) {
  out << buildFec(segment.key) << (segment.sid.isValue ? " label " : " index ") << segment.sid.number
      << (segment.proxy ? " proxy" : "") << " protection " << segment.protection << " at";
  for (const auto& [node, flags] : segment.originators)
    out << " R" << node << (flags.noPhp ? "+noPhp" : "") << (flags.explicitNull ? "+explicitNull" : "");
  return out;
}

std::ostream& operator<<(std::ostream& out, const Topology& topology) {
  out << topology.igp << "\n";
  for (Node node = 0; node < topology.routers.size(); ++node) {
    const Topology::Router& router = topology.routers[node];
    out << "R" << node << " " << topology.routerId(node) << " SRGB " << router.srgb.base << "/" << router.srgb.size
        << (router.inFlexAlgo ? " flex" : "") << (router.fastReroute ? " frr" : "") << "\n";
  }
  for (size_t i = 0; i < topology.links.size(); ++i) {
    const Topology::Link& link = topology.links[i];
    // The interface name depends on the link's number only, so the ends of this temporary hop can
    // stay at their defaults.
    out << Hop{i}.intf() << " R" << link.a << "-R" << link.b << " metric " << link.metric << " flex "
        << link.flexAlgoMetric << (link.up ? "" : " down") << "\n";
  }
  for (const auto& segment : topology.prefixSegments) out << segment << "\n";
  for (const auto& segment : topology.adjacencySegments)
    out << "R" << segment.hop.from << " " << segment.hop.intf() << " " << segment.key.af()
        << (segment.isLocal ? " local" : " global") << (segment.key.sid.isValue ? " label " : " index ")
        << segment.key.sid.number << (segment.overFib ? " over the FIB" : "") << " protection " << segment.protection
        << "\n";
  return out;
}

}  // namespace Testbed
