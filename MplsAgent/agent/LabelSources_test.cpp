/*
 * Checks which label sources a given protocol status turns on, and what happens to running sources
 * when the tables of an IGP change. The first test asks lfibSourceEnabled() alone and needs no
 * agent. The second drives a LabelSources of its own through several setups with one status that
 * it alters in between. It tells a source that was kept from one that was built anew by comparing
 * the config pointers of their bundles.
 */
#include "MplsAgent/agent/LabelSources.h"

#include <gmock/gmock.h>

#include "testbed/TestAgent.h"

namespace MplsAgent {
namespace {

using Mpls::LFib::Source;
using enum LabelProtocol;
using Numbers = std::vector<unsigned>;

// Beside those that are always on.
Numbers enabled(const ProtocolStatus& status) {
  // The loop takes in kSourceCount itself, which is still a valid number; one more is fatal, as
  // the death test below shows.
  Numbers result;
  for (unsigned number = 0; number <= Mpls::LFib::kSourceCount; ++number)
    if (const Source source = Mpls::LFib::SourceInstance(number);
        lfibSourceEnabled(source, status) && !lfibSourceEnabled(source, {}))
      result.push_back(number);
  return result;
}

TEST(LabelSources, AreOnWhileTheirProtocolsAre) {
  const std::map<LabelProtocol, ProtocolTables> isis{{isisV4, {}}, {isisV6, {}}}, ospf{{ospfV4, {}}, {ospfProxy, {}}};
  // Without mplsEnabled the other flags count for nothing.
  EXPECT_EQ(enabled({.ldpEnabled = true, .bgpEnabled = true, .srTeEnabled = true, .igps = isis}), Numbers{});
  EXPECT_EQ(enabled({.mplsEnabled = true, .igps = isis}), (Numbers{13, 14, 15, 16, 17, 26, 31}));
  // LDP adds 11, 18, 20, 27 and 28 to the list above. Number 26 is there in both, so it needs
  // neither LDP nor bgpEnabled.
  EXPECT_EQ(enabled({.mplsEnabled = true, .ldpEnabled = true, .igps = isis}),
            (Numbers{11, 13, 14, 15, 16, 17, 18, 20, 26, 27, 28, 31}));
  EXPECT_EQ(enabled({.mplsEnabled = true, .ldpEnabled = true, .igps = ospf}),
            (Numbers{11, 21, 22, 23, 24, 25, 26, 27, 28}));
  // The toggle decides about 32 only; 26 stays on either way.
  for (const bool linkState : {true, false}) {
    const Kiv::ToggleHeld toggle("BgpLsProducerBgpEpe", "RoutingLib.json", linkState);
    EXPECT_EQ(enabled({.mplsEnabled = true, .bgpEnabled = true}), linkState ? (Numbers{26, 32}) : Numbers{26});
  }
  EXPECT_DEATH(lfibSourceEnabled(Mpls::LFib::SourceInstance(Mpls::LFib::kSourceCount + 1), {}), "Invalid source ");
}

// With MPLS off, the agent's own sources keep out of the way.
TEST_F(AgentTest, ASourceFollowsTheTablesOfItsIgp) {
  start();
  LabelSources sources(TestAgent::running->ctx(), Lumo::make<MplsGrState>());
  // Looks the bundle up afresh at each call, so a source that was rebuilt in between shows its new
  // config.
  const auto configOf = [&](Source source) { return sources.lfibGenSourceColl()->lfibGen(source)->lfibGenConfig(); };
  ProtocolStatus status{.mplsEnabled = true};
  ProtocolTables& isis = status.igps[isisV4];
  isis.bindings = LabelBindings::empty();
  isis.srStatus = Lumo::make<Memtab::SegmentRouting::Status>();
  isis.srTunnelTable = Lumo::make<Tunnel::TunnelTable::SrTunnelTableBase>();
  isis.srTunnelIdxAlloc = Lumo::make<MplsHelper::SrTunnelIdxAllocator>();
  // Held back so that the first setup runs without a next-hop map, and the loop below can bring it
  // later.
  const auto nextHops = std::exchange(isis.bindings.intfIpToId, nullptr);
  sources.lfibGenSourceSetup(status);
  const auto toIsis = configOf(Source::bgpLuToIsisSr), lu = configOf(Source::bgpLu);
  EXPECT_EQ(configOf(Source::isisSrToBgpLu)->peerLabelBindingTable(), lu->peerLabelBindingTable());

  for (const auto& map : {nextHops, decltype(nextHops)()}) {  // it comes late, and is never taken away
    isis.bindings.intfIpToId = map;
    sources.lfibGenSourceSetup(status);
    // The same config means that the bundle ran on: intfIpToId is left out when the inputs are
    // compared.
    EXPECT_EQ(configOf(Source::bgpLuToIsisSr), toIsis);
    EXPECT_EQ(toIsis->intfIpToId(), nextHops);
  }

  // New binding tables do count as other inputs, so both sources that use IS-IS are rebuilt,
  // whether it is their local or their peer protocol. The inputs of bgpLu are as before, and it
  // keeps its config.
  isis.bindings = LabelBindings::empty();
  sources.lfibGenSourceSetup(status);
  EXPECT_EQ(configOf(Source::bgpLuToIsisSr)->peerLabelBindingTable(), isis.bindings.peers);
  EXPECT_EQ(configOf(Source::isisSrToBgpLu)->localLabelBindingTable(), isis.bindings.local);
  EXPECT_EQ(configOf(Source::bgpLu), lu);
}

}  // namespace
}  // namespace MplsAgent
