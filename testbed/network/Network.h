#pragma once
#include <memory>
#include <random>

#include "platform/routing/HardwareStatus.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "testbed/network/IgpView.h"

// A network of routers, each a host with its own agent, for tests that judge the agents by what becomes of packets.
//
// A test draws a Topology, by hand or at random (RandomTopology.h), and changes it as it likes. converge() plays IGP
// and FIB: it works out what each router would know (IgpView.h) and publishes the differences in a random order, while
// the agents run. When they have had their time, packets are sent through the tables that they have made
// (PacketWalk.h). PacketWatch.h follows them before that time too.
//
//   Network network(randomTopology(random));
//   network.start();
//   network.converge(random);
//   network.runFor(6);
//   for (const Branch& branch : walk(network, 0, {16002})) ...
namespace Testbed {

class Network {
 public:
  // A router, with MPLS on.
  struct Member {
    explicit Member(Mpls::Protocol protocol);

    // The tunnel to a prefix segment.
    std::optional<Tunnel::TunnelTable::SrTunnelTableEntry> tunnelTo(const Igp::PrefixAlgoKey& key) const;

    Router router;
    const Igp igp;
    const Fib fib{router};
    FecIds fecIds;
    const Ptr<Routing::Hardware::Status> hardware;
    const Ptr<Tunnel::TunnelTable::IgpTunnelTable> srTunnels, flexAlgoTunnels;
    const Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnels;
  };

  // No agent runs yet, and no IGP has spoken. The routers stay the same ones.
  explicit Network(Topology drawn);

  size_t size() const { return members_.size(); }
  Member& operator[](Node node) { return *members_[node]; }
  const Member& operator[](Node node) const { return *members_[node]; }

  // All agents.
  void start();
  // Publishes the topology as it stands. Between the writes agents get turns, and a little time passes.
  void converge(std::mt19937& random);
  void converge(Node node, std::mt19937& random);
  // For all routers.
  void runFor(Kiv::Seconds time);
  void runFor(Node node, Kiv::Seconds time);

  Topology topology;
  // Called after each turn of a router's event loop.
  std::function<void(Node)> afterTurn = [](Node) {};

 private:
  // False when nothing is due.
  bool turn(Node node);

  std::vector<std::unique_ptr<Member>> members_;
};

}  // namespace Testbed
