/*
 * These fixtures run the agent inside a test host and give typed access to what it reads and
 * publishes. AgentHost mounts the tables when it is built; start() then has the host create the
 * agent by its type name, and ctx() and root() reach it through TestAgent::running. LdpLabel adds
 * one label binding and the resolver's answer for its next hop, in two methods, so that a test can
 * choose their order.
 */
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>

#include "MplsAgent/agent/Agent.h"
#include "platform/host/Host.h"
#include "platform/kiv/TypeRegistry.h"

namespace MplsAgent {

// The agent, and where to find it.
struct TestAgent final : Agent {
  // Each new agent replaces the pointer, so after restart() it names the new one. It is null until
  // the first start(), and ctx() and root() dereference it without a check.
  explicit TestAgent(std::string name) : Agent(std::move(name)) { running = this; }
  static inline TestAgent* running = nullptr;
};

}  // namespace MplsAgent

// start() names the agent by this type name as a string, so the type has to be registered.
KIV_TYPE(MplsAgent::TestAgent)

namespace MplsAgent {

// The agent's host, and what other agents say to it.
struct AgentHost {
  // The body runs after the members are built, host included, but before a test can call start().
  AgentHost() { setenv("RINGLOG_DISABLE", "", 1); }

  void start() { host.start("Mpls", "MplsAgent::TestAgent"); }
  void restart() { host.stop("Mpls"), start(); }
  std::string dump() { return host.command("Mpls", "MplsCli", "DUMP_GR_STATE"); }
  static const RootContext& ctx() { return *TestAgent::running->ctx(); }
  static const MplsAgentRoot& root() { return *TestAgent::running->mplsAgentRoot(); }

  // What is at a path of the central database, or of shared memory.
  template <class T>
  Kiv::Ptr<T> central(const std::string& path) {
    return host.corestore()->mount<T>(path, Kiv::Access::read);
  }
  template <class T>
  Kiv::Ptr<T> shared(const std::string& path) {
    return host.sharedMemory()->mount<T>(path, Kiv::Access::read);
  }

  // Has to stay above the pointers below: members are initialised in the order of their
  // declaration, and central() and shared() use the host.
  AgentBase::Host host;
  const L3::VrfName defaultVrf{L3::DEFAULT_NS};
  const Kiv::Ptr<Mpls::Config> config = central<Mpls::Config>("routing/mpls/config");
  const Kiv::Ptr<Ldp::LdpStatusColl> ldp = central<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl");
  const Kiv::Ptr<CommonLibMemtab::LabelBindingTable> bindings =
      shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/ldp");
  const Kiv::Ptr<Routing::NexthopStatus> answers =
      central<Routing::NexthopStatus>("l3/nexthop-resolver/status/mplsLfibLdp");
  const Kiv::Ptr<Routing::NexthopResolverForwardingStatus> ways =
      central<Routing::NexthopResolverForwardingStatus>("l3/nexthop-resolver/forwardingStatus");
  const Kiv::Ptr<Routing::NexthopConfig> questions =
      central<Routing::NexthopConfig>("l3/nexthop-resolver/config/mplsLfibLdp");
  const Kiv::Ptr<Tunnel::TunnelTable::LdpTunnelTable> tunnels =
      shared<Tunnel::TunnelTable::LdpTunnelTable>("tunnel/tunnelTable/ldp");
  const Kiv::Ptr<Mpls::DownstreamMappingSourceColl> mappings =
      central<Mpls::Api::Status>("mpls/status")->dsMappingSourceColl();
  const Kiv::Ptr<Mpls::LfibStatus> transit = shared<Mpls::LfibStatus>("mpls/transitLfib");
};

// One label that LDP has given out, and the way to its next hop.
struct LdpLabel : AgentHost {
  void ldpSays() {
    const auto neighbours = Lumo::make<Ldp::LdpIdIntfIpMappingTable>();
    neighbours->intfIpToLdpIdIs(via.nextHop, {.lsrId = peer.rtrIdValue});
    ldp->grStatusIs(defaultVrf)->mappingTableIs(neighbours);
    bindings->localLbtLabelIs({fec, {100}});
    bindings->peerLbtLabelIs(peerLabel);
  }
  // Id 7 joins the two tables: the address resolves to id 7, and id 7 stands for the via. The via
  // is written first, so the answer does not name an id that is still unknown.
  void resolverSays() {
    ways->vrfIs(defaultVrf)->nexthopResolverIdViaIs({7}, {{.nextHop = via.nextHop, .intf = via.intf}});
    answers->vrfIs(defaultVrf)->nexthopIs(address, {{7}, {.metric = 10, .preference = 110}});
  }

  const Mpls::FwdEqvClass fec{"10.0.0.1/32"};
  const Zonet::IpGenAddr address{"10.0.0.1"};
  const Mpls::FibVia via{.nextHop = Zonet::IpGenAddr("10.0.1.2"), .intf = Zonet::IntfId("Ethernet1")};
  const Mpls::RouterId peer{.rtrIdValue = {2, 2, 2, 2}};
  const CommonLibMemtab::PeerLbtLabelKey peerLabel{peer, fec, {200}};
};

// For tests of the whole agent.
struct AgentTest : testing::Test, AgentHost {};

}  // namespace MplsAgent
