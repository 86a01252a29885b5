#pragma once
#include <gtest/gtest.h>

#include "MplsAgent/agent/Agent.h"
#include "platform/kiv/TypeRegistry.h"
#include "testbed/Ldp.h"
#include "testbed/Resolver.h"

namespace MplsAgent {

// The agent, and where to find it.
struct TestAgent final : Agent {
  explicit TestAgent(std::string name) : Agent(std::move(name)) { running = this; }
  static inline TestAgent* running = nullptr;
};

}  // namespace MplsAgent

KIV_TYPE(MplsAgent::TestAgent)

namespace MplsAgent {

// A router whose agent a test may look into, and the tables of LDP's road. One at a time.
struct AgentHost : Testbed::Router {
  AgentHost() : Router(TraceFile::off, "MplsAgent::TestAgent") {}

  static const RootContext& ctx() { return *TestAgent::running->ctx(); }
  static const MplsAgentRoot& root() { return *TestAgent::running->mplsAgentRoot(); }

  const L3::VrfName defaultVrf{L3::DEFAULT_NS};
  Testbed::Ldp ldp{*this};
  const Testbed::Resolver resolver{*this};
  const Kiv::Ptr<Tunnel::TunnelTable::LdpTunnelTable> tunnels =
      shared<Tunnel::TunnelTable::LdpTunnelTable>("tunnel/tunnelTable/ldp");
  const Kiv::Ptr<Mpls::DownstreamMappingSourceColl> mappings =
      central<Mpls::Api::Status>("mpls/status")->dsMappingSourceColl();
};

// One label that LDP has given out, and the way to its next hop.
struct LdpLabel : AgentHost {
  void ldpSays() {
    ldp.neighbourIs(via.nextHop, peer);
    ldp.runningIs(true);
    ldp.localLabelIs(fec, 100);
    ldp.peerLabelIs(peer, fec, 200);
  }
  void resolverSays() {
    resolver.wayIs(7, via.nextHop, via.intf);
    resolver.answerIs(address, 7);
  }
  // Both say as much of 10.0.0.2 and those after it, with the labels 1002 and 2002 and so on.
  void bothSayMore(uint32_t last) {
    for (uint32_t n = 2; n <= last; ++n) {
      const Mpls::FwdEqvClass other("10.0.0." + std::to_string(n) + "/32");
      ldp.localLabelIs(other, 1000 + n);
      ldp.peerLabelIs(peer, other, 2000 + n);
      resolver.answerIs(other.prefix().ipGenAddr(), 7);
    }
  }

  const Mpls::FwdEqvClass fec{"10.0.0.1/32"};
  const Zonet::IpGenAddr address{"10.0.0.1"};
  const Mpls::FibVia via{.nextHop = Zonet::IpGenAddr("10.0.1.2"), .intf = Zonet::IntfId("Ethernet1")};
  const Mpls::RouterId peer = Testbed::Ldp::peer(2);
  const CommonLibMemtab::PeerLbtLabelKey peerLabel{peer, fec, {200}};
};

// For tests of the whole agent.
struct AgentTest : testing::Test, AgentHost {};

}  // namespace MplsAgent
