/*
 * Runs the whole agent on a test host and checks what it publishes against what is configured. The
 * tests write configuration and protocol status as other agents would, drive the agent through
 * starts, restarts and crashes, and read its shared tables, driver commands or dump. Many
 * expectations stand right after a write, with no turn of the event loop between, so they also pin
 * down what must happen at once; where work may wait, a test calls idle(), runNext() or runFor()
 * first.
 */
#include <gmock/gmock.h>

#include <random>

#include "platform/kiv/system/Log.h"
#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "platform/mpls/writer/LfibViaIndexAllocator.h"
#include "testbed/Bgp.h"
#include "testbed/Observer.h"
#include "testbed/TestAgent.h"

namespace MplsAgent {
namespace {

using Kiv::Ptr, Mpls::LFib::Source;
using testing::ElementsAre, testing::HasSubstr, testing::StartsWith, testing::UnorderedElementsAre,
    testing::UnorderedElementsAreArray;

using SourceAttr = Mpls::Api::Status::extraForwardingInfoAttr;  // changes when a label source comes or goes

// Walks through 2000 random steps of changes, restarts and crashes, and after each works out from
// the configuration alone which sources must exist. The generator has a fixed seed, so a failing
// step comes up again in the next run.
TEST_F(AgentTest, HasExactlyTheLabelSourcesOfTheProtocolsThatAreOn) {
  const auto bgp = Testbed::Bgp(*this).vrfs;
  const auto srTe = central<SrTePolicy::Status>("te/segmentrouting/srtepolicy/status");
  start();
  std::mt19937 random(1);
  const auto change = [&] {
    const std::string vrf = random() % 2 ? L3::DEFAULT_NS : "red";
    switch (random() % 5) {
      case 0:
        if (!ldp.status->grStatusDel(vrf)) ldp.status->grStatusIs(vrf);
        break;
      case 1:
        if (!bgp->deleteEntity(vrf)) bgp->createEntity("Routing::Bgp::BgpPeerInfoStatusEntryTable", vrf);
        break;
      case 2:
        srTe->enabledIs(!srTe->enabled());
        break;
      default:
        config->mplsRoutingIs(!config->mplsRouting());
    }
  };
  bool meddles = false;  // changes something else while the agent is at it
  const auto meddler = Testbed::onChange<SourceAttr>(central<Mpls::Api::Status>("mpls/status"), [&] {
    // The flag is cleared before the change, since the change may set off this callback again; a
    // step thus gets at most one extra change.
    if (std::exchange(meddles, false)) change();
  });
  for (int step = 0; step < 2000; ++step) {
    meddles = random() % 4 == 0;
    switch (random() % 8) {
      case 0:
        restart();
        break;
      case 1:
        crash();
        start();
        break;
      case 2:
        idle();
        break;
      default:
        change();
    }
    // LDP counts as on with a status in either VRF, BGP just with the default one, so "red" alone
    // must bring no BGP source.
    const bool mplsOn = config->mplsRouting(), ldpOn = mplsOn && ldp.status->grStatuss(),
               bgpOn = mplsOn && bgp->entityPtrHas(L3::DEFAULT_NS);
    SCOPED_TRACE(testing::Message() << "step " << step << ": mpls " << mplsOn << " ldp " << ldpOn << " bgp " << bgpOn);

    std::vector<Source> bundles, instances, inputs;
    if (mplsOn) bundles.push_back(Source::bgpLu);
    if (ldpOn) bundles.insert(bundles.end(), {Source::ldp, Source::bgpLuToLdp, Source::ldpToBgpLu});
    if (bgpOn) bundles.push_back(Source::bgpLinkState);
    instances = bundles;
    // These twelve are there whatever is configured. With MPLS and LDP on and BGP off there are 1
    // + 3 = 4 bundles and so 16 instances; SR-TE policies would make it 18 inputs.
    for (unsigned always : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 34})
      instances.push_back(Mpls::LFib::SourceInstance(always));
    inputs = instances;
    if (mplsOn && srTe->enabled()) inputs.insert(inputs.end(), {Source::srTePolicy, Source::srP2mp});

    const auto sourcesOf = [](const auto& entries) {
      std::vector<Source> sources;
      for (auto& entry : entries) sources.push_back(entry.source());
      return sources;
    };
    const Status& status = *ctx().status;
    // Compares in any order but with exact counts, so a source left over or set up twice fails
    // too.
    EXPECT_THAT(sourcesOf(status.lfibColl()), UnorderedElementsAreArray(instances));
    EXPECT_THAT(sourcesOf(root().lfibGenSourceColl()->lfibGen()), UnorderedElementsAreArray(bundles));
    EXPECT_THAT(sourcesOf(ctx().mplsApiStatus->extraForwardingInfo()), UnorderedElementsAreArray(bundles));
    EXPECT_EQ(root().grState()->libProducerGrCollHas(Source::ldp), ldpOn);
    EXPECT_EQ(status.lfibMemtabInput()->lfibs(), inputs.size());
    for (Source source : inputs) EXPECT_TRUE(status.lfibMemtabInput()->lfib(source)) << source;
  }
}

// What the agent published outlives a crash. The requests and tunnels that stand for LDP must stay
// for 60 s after the new start, in case LDP comes back, and then go.
TEST_F(AgentTest, WithdrawsWhatItPublishedBeforeACrashForASourceThatIsOffNow) {
  config->mplsRoutingIs(true);
  ldp.status->grStatusIs(defaultVrf);
  start();
  const std::array requests{ctx().ldpNexthopConfig, ctx().ldpLdpOverRsvpNexthopConfig};
  const auto requestsStand = [&](const L3::VrfName& vrf, bool stand) {
    for (const auto& table : requests) EXPECT_EQ(table->vrfHas(vrf), stand);
  };
  tunnels->entryIs({.tunnelId = {1}});
  // The test itself asks for "red", so the clean-up must leave it alone and take back just the
  // default VRF.
  for (const auto& table : requests) table->vrfIs(L3::VrfName("red"));
  requestsStand(defaultVrf, true);
  crash();
  requestsStand(defaultVrf, true);
  ldp.status->grStatusDel(defaultVrf);
  start();
  runFor(59);  // LDP may still come
  EXPECT_EQ(tunnels->entrys(), 1u);
  requestsStand(defaultVrf, true);
  runFor(1);
  EXPECT_EQ(tunnels->entrys(), 0u);
  requestsStand(defaultVrf, false);
  requestsStand(L3::VrfName("red"), true);
}

// New numbers go on from the highest that the outputs hold for the source, and go on further when
// the source is torn down and made again. With 7 and 9 held, the three rounds give via sets 8, 9,
// 10 and vias 10, 11, 12.
TEST_F(AgentTest, ASourceNeverGivesTwoViasOneNumber) {
  transit->viaSetIs(Mpls::LfibViaSet({.id = 7, .source = Source::ldp}));
  // A via of another type still counts, as a source's vias share one run of numbers; the 20 below
  // belongs to RSVP and must not count for LDP.
  transit->extFecViaIs({.viaKey = {Source::ldp, Mpls::LfibViaType::extFec, 9}});
  transit->mplsViaIs({.viaKey = {Source::rsvp, Mpls::LfibViaType::mpls, 20}});
  config->mplsRoutingIs(true);
  start();
  for (uint32_t round = 1; round <= 3; ++round) {
    ldp.status->grStatusIs(defaultVrf);
    const auto allocator =
        Mpls::lfibViaIndexAllocatorFactory(Source::ldp, ctx().status->lfibColl(Source::ldp)->memtabLfib());
    EXPECT_EQ(allocator->getViaSetKey(Mpls::LfibViaSetType::unicast).id, 7 + round);
    EXPECT_EQ(allocator->getViaKey(Mpls::LfibViaType::mpls).index, 9 + round);
    ldp.status->grStatusDel(defaultVrf);
  }
}

// The highest number held is the largest that fits in 32 bits, so the next one wraps. 1 and 2 are
// taken, and 0 isn't given out either, which leaves 3.
TEST_F(AgentTest, NumbersThatWrapAfterACrashLeaveOutWhatTheOutputsStillHold) {
  for (const uint32_t number : {1u, 2u, 0xffffffffu}) {
    transit->viaSetIs(Mpls::LfibViaSet({.id = number, .source = Source::ldp}));
    transit->mplsViaIs({.viaKey = {Source::ldp, Mpls::LfibViaType::mpls, number}});
  }
  config->mplsRoutingIs(true);
  ldp.runningIs(true);
  start();
  const auto allocator =
      Mpls::lfibViaIndexAllocatorFactory(Source::ldp, ctx().status->lfibColl(Source::ldp)->memtabLfib());
  EXPECT_EQ(allocator->getViaSetKey(Mpls::LfibViaSetType::unicast).id, 3u);
  EXPECT_EQ(allocator->getViaKey(Mpls::LfibViaType::mpls).index, 3u);
}

// The protocol named first gives the local labels, by which packets come in; the second gives the
// peers' labels and the neighbour addresses, by which they leave.
TEST_F(AgentTest, ASourceBetweenTwoProtocolsUsesTheTablesOfBoth) {
  const auto of = [](Source source) { return root().lfibGenSourceColl()->lfibGen(source)->lfibGenConfig(); };
  config->mplsRoutingIs(true);
  ldp.status->grStatusIs(defaultVrf);
  start();
  const auto ldpConfig = of(Source::ldp), bgpLu = of(Source::bgpLu);
  EXPECT_EQ(of(Source::ldpToBgpLu)->localLabelBindingTable(), ldpConfig->localLabelBindingTable());
  EXPECT_EQ(of(Source::ldpToBgpLu)->peerLabelBindingTable(), bgpLu->peerLabelBindingTable());
  EXPECT_EQ(of(Source::ldpToBgpLu)->intfIpToId(), bgpLu->intfIpToId());
  EXPECT_EQ(of(Source::bgpLuToLdp)->localLabelBindingTable(), bgpLu->localLabelBindingTable());
  EXPECT_EQ(of(Source::bgpLuToLdp)->peerLabelBindingTable(), ldpConfig->peerLabelBindingTable());
  EXPECT_EQ(of(Source::bgpLuToLdp)->intfIpToId(), ldpConfig->intfIpToId());
}

TEST_F(AgentTest, ConfigurationThatChangesWhileASourceIsSetUpHolds) {
  start();
  ldp.status->grStatusIs(defaultVrf);
  // Runs inside the write that turns MPLS on, as soon as the label sources change, and turns it
  // off again. The outer write must not finish its setup on the old value: no bundle may remain,
  // and the driver's last command must be 0.
  const auto meddler = Testbed::onChange<SourceAttr>(ctx().mplsApiStatus, [&] { config->mplsRoutingIs(false); });
  config->mplsRoutingIs(true);
  EXPECT_FALSE(config->mplsRouting());
  EXPECT_EQ(root().lfibGenSourceColl()->lfibGens(), 0u);
  // The twelve sources that need no protocol stay.
  EXPECT_EQ(ctx().status->lfibColls(), 12u);
  EXPECT_EQ(host.driver()->takeCommands().back(), "mpls_enable 0");
}

TEST_F(AgentTest, TellsTheDriverAndOtherAgentsWhatIsConfigured) {
  config->nexthopResolutionAllowDefaultRouteIs(true);
  start();
  const auto runtime = central<Mpls::MplsAgentRuntimeStatus>("routing/mpls/agentRuntimeStatus");
  const auto lfibInfo = central<Mpls::LfibInfo>("routing/mpls/lfibInfo");
  EXPECT_THAT(host.driver()->takeCommands(), ElementsAre("mpls_enable 0"));
  EXPECT_TRUE(lfibInfo->nexthopResolutionAllowDefaultRoute());
  EXPECT_TRUE(runtime->agentEnabled());  // until what it does at the start is done
  idle();
  EXPECT_FALSE(runtime->agentEnabled());

  config->mplsRoutingIs(true);
  config->nexthopResolutionAllowDefaultRouteIs(false);
  EXPECT_THAT(host.driver()->takeCommands(), ElementsAre("mpls_enable 1"));
  EXPECT_TRUE(runtime->agentEnabled());
  EXPECT_FALSE(lfibInfo->nexthopResolutionAllowDefaultRoute());

  // Off and on again before the event loop turns: work put off by the first write must not clear
  // the flag after the second.
  config->mplsRoutingIs(false);
  config->mplsRoutingIs(true);
  idle();
  EXPECT_TRUE(runtime->agentEnabled());
}

TEST_F(AgentTest, LooksUpPacketsUnderExplicitNullLabelsWhereTheirFamilyIsRouted) {
  const auto ipv4 = central<Routing::Config>("routing/config");
  const auto ipv6 = central<Routing6::Config>("routing6/config");
  // Labels 0 and 2 are the explicit null labels of IPv4 and IPv6.
  const Mpls::LfibIpLookupStatusLabelVrfAf null4{0, defaultVrf, Mpls::PayloadType::ipv4_};
  const Mpls::LfibIpLookupStatusLabelVrfAf null6{2, defaultVrf, Mpls::PayloadType::ipv6_};
  const auto entries = [] {
    const auto range = root().lfibIpLookupStatus()->labelVrfAf();
    std::vector<Mpls::LfibIpLookupStatusLabelVrfAf> all;
    for (auto& entry : range) all.push_back(entry);
    return all;
  };
  ipv4->routingIs(true);
  start();
  EXPECT_THAT(entries(), ElementsAre(null4));
  ipv6->routingIs(true);
  EXPECT_THAT(entries(), UnorderedElementsAre(null4, null6));
  ipv4->routingIs(false);
  EXPECT_THAT(entries(), ElementsAre(null6));
}

TEST_F(AgentTest, AnswersAnOperatorsCommand) {
  ldp.status->grStatusIs(defaultVrf);
  config->mplsRoutingIs(true);
  start();
  EXPECT_THAT(dump(), StartsWith("MplsGrState\n  ssoGracefulRestart=no\n"));
  EXPECT_THAT(dump(), HasSubstr("  libProducerGrColl #1\n    source=ldp\n      tunnelProducer=yes\n"));
  std::ostringstream indented;
  TestAgent::running->dumpState(indented, 3);
  EXPECT_THAT(indented.str(), StartsWith("   MplsGrState\n     ssoGracefulRestart=no\n"));
  EXPECT_EQ(host.command("Mpls", "MplsCli", "dump_gr_state"), "Unknown command: dump_gr_state");
}

// Goes through a switchover twice, with graceful restart allowed and then disabled; the stages
// must run the same, and the flag in the dump must differ.
TEST_F(AgentTest, AfterASwitchoverItStartsInStages) {
  const auto startup = central<::Agent::StartupStatus>(Cell::path("agent/startupStatus/Mpls", 0));
  const auto stages = central<Stage::AgentStatus>(Cell::path("stageAgentStatus/switchover/Mpls", 0));
  const auto complete = [&](const std::string& stage) { return stages->complete({stages->name(), stage}); };
  const char notYet[] = "MplsAgentRoot is not initialized\n";
  start();
  for (const bool graceful : {true, false}) {
    startup->gracefulRestartDisabledIs(!graceful);
    host.switchover();
    // Both calls must be without effect: the first has the wrong class, the second comes before
    // the root exists.
    TestAgent::running->doStage("boot", "RibInitialized");
    TestAgent::running->doStage("switchover", "SystemLfibReady");  // out of turn
    EXPECT_EQ(dump(), notYet);
    EXPECT_EQ(stages->completes(), 0u);
    runNext();
    EXPECT_TRUE(complete("RibInitialized"));
    EXPECT_FALSE(complete("TunnelTablesReady"));
    EXPECT_THAT(dump(), HasSubstr(graceful ? "ssoGracefulRestart=yes" : "ssoGracefulRestart=no"));

    restart();  // a stage that is complete starts the machines all the same
    EXPECT_EQ(dump(), notYet);
    idle();
    EXPECT_TRUE(complete("TunnelTablesReady"));
    EXPECT_TRUE(complete("SystemLfibReady"));
    EXPECT_TRUE(TestAgent::running->ignoredStageHas("RibInitialized"));
    // The other two stages were still open at the restart, so this run completed them itself.
    EXPECT_EQ(TestAgent::running->ignoredStages(), 1u);

    // Now that the stages are through, this is a normal start: the machines run at once and the
    // flag is "no" even where graceful restart is allowed.
    restart();
    EXPECT_THAT(dump(), HasSubstr("ssoGracefulRestart=no"));
  }
}

// The toggle picks one table for both families or one for each, and the FEC mode picks the name
// under it. With one table and unified mode, "forwardingGen/unifiedStatus" is expected and the
// other two pointers are null.
TEST_F(AgentTest, ReadsTheFibWhereItIsPublished) {
  const auto l3Config = central<L3::Config>("l3/config");
  for (const bool oneTable : {true, false}) {
    for (const auto mode : {L3::FecMode::separate, L3::FecMode::unified}) {
      const Kiv::ToggleHeld toggle("FibGenMountPath", "RoutingLib.json", oneTable);
      l3Config->fecModeIs(mode);
      start();
      const std::string table = mode == L3::FecMode::unified ? "/unifiedStatus" : "/status";
      const auto expected = [&](const std::string& family, bool mounted) {
        return mounted ? host.sharedMemory()->entity(family + table) : nullptr;
      };
      EXPECT_EQ(ctx().forwardingGenStatus, expected("forwardingGen", oneTable));
      EXPECT_EQ(ctx().forwardingStatus, expected("forwarding", !oneTable));
      EXPECT_EQ(ctx().forwarding6Status, expected("forwarding6", !oneTable));

      Lumo::ReportedLines lines;
      l3Config->fecModeIs(mode == L3::FecMode::unified ? L3::FecMode::separate : L3::FecMode::unified);
      EXPECT_THAT(lines.take(), ElementsAre(HasSubstr("Restart the agent")));
      Kiv::logPauses();
      stop();
    }
  }
}

}  // namespace
}  // namespace MplsAgent
