#include "MplsAgent/agent/Agent.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <random>

#include "platform/host/Host.h"
#include "platform/kiv/TypeRegistry.h"
#include "platform/kiv/system/Log.h"
#include "platform/kiv/value/Text.h"
#include "platform/lumo/Report.h"
#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace AgentTest {

// The agent, and where to find it.
struct Watched final : MplsAgent::Agent {
  explicit Watched(std::string name) : Agent(std::move(name)) { running = this; }
  static inline Watched* running = nullptr;
};
// Nobody expects it anywhere.
struct Stranger final : Kiv::Entity {};

}  // namespace AgentTest

KIV_TYPE(AgentTest::Watched)
KIV_TYPE(AgentTest::Stranger)

namespace MplsAgent {
namespace {

using Kiv::Ptr, Mpls::LFib::Source, AgentTest::Watched;
using testing::Contains, testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::StartsWith,
    testing::UnorderedElementsAre, testing::UnorderedElementsAreArray;

const L3::VrfName kDefaultVrf{L3::DEFAULT_NS};

// The agent in its host, and others that write what it reads.
struct AgentTest : testing::Test {
  static void SetUpTestSuite() { setenv("RINGLOG_DISABLE", "", 1); }

  void start() { host.start("Mpls", "AgentTest::Watched"); }
  void restart() { host.stop("Mpls"), start(); }
  std::string dump() { return host.command("Mpls", "MplsCli", "DUMP_GR_STATE"); }
  static const RootContext& ctx() { return *Watched::running->ctx(); }
  static const MplsAgentRoot& root() { return *Watched::running->mplsAgentRoot(); }

  template <class T>
  Ptr<T> shared(const std::string& path) {
    return host.corestore()->mount<T>(path, Kiv::Access::read);
  }

  AgentBase::Host host;
  const Ptr<Mpls::Config> config = shared<Mpls::Config>("routing/mpls/config");
  const Ptr<Ldp::LdpStatusColl> ldp = shared<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl");
  const Ptr<Kiv::Dir> bgp = shared<Kiv::Dir>(Cell::path("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable", 0));
  const Ptr<SrTePolicy::Status> srTe = shared<SrTePolicy::Status>("te/segmentrouting/srtepolicy/status");
};

TEST_F(AgentTest, HasExactlyTheLabelSourcesOfTheProtocolsThatAreOn) {
  start();
  std::mt19937 random(1);
  for (int step = 0; step < 500; ++step) {
    switch (random() % 8) {
      case 0:
        restart();
        break;
      case 1:
        host.crash("Mpls");
        start();
        break;
      case 2:
        if (!ldp->grStatusDel(kDefaultVrf)) ldp->grStatusIs(kDefaultVrf);
        break;
      case 3:
        if (!bgp->deleteEntity("default")) bgp->createEntity("Routing::Bgp::BgpPeerInfoStatusEntryTable", "default");
        break;
      case 4:
        srTe->enabledIs(!srTe->enabled());
        break;
      default:
        config->mplsRoutingIs(!config->mplsRouting());
    }
    const bool mplsOn = config->mplsRouting(), ldpOn = mplsOn && ldp->grStatuss(), bgpOn = mplsOn && bgp->entityPtrs();
    SCOPED_TRACE(testing::Message() << "step " << step << ": mpls " << mplsOn << " ldp " << ldpOn << " bgp " << bgpOn);

    std::vector<Source> bundles, instances, inputs;
    if (mplsOn) bundles.push_back(Source::bgpLu);
    if (ldpOn) bundles.insert(bundles.end(), {Source::ldp, Source::bgpLuToLdp, Source::ldpToBgpLu});
    if (bgpOn) bundles.push_back(Source::bgpLinkState);
    instances = bundles;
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
    EXPECT_THAT(sourcesOf(status.lfibColl()), UnorderedElementsAreArray(instances));
    EXPECT_THAT(sourcesOf(root().lfibGenSourceColl()->lfibGen()), UnorderedElementsAreArray(bundles));
    EXPECT_THAT(sourcesOf(ctx().mplsApiStatus->extraForwardingInfo()), UnorderedElementsAreArray(bundles));
    EXPECT_EQ(root().grState()->libProducerGrCollHas(Source::ldp), ldpOn);
    EXPECT_EQ(status.lfibMemtabInput()->lfibs(), inputs.size());
    for (Source source : inputs) EXPECT_TRUE(status.lfibMemtabInput()->lfib(source)) << source;
  }
}

TEST_F(AgentTest, WithdrawsWhatItPublishedBeforeACrashForASourceThatIsOffNow) {
  config->mplsRoutingIs(true);
  ldp->grStatusIs(kDefaultVrf);
  start();
  const auto tunnels = ctx().ldpTunnelTable;
  const auto requests = ctx().ldpNexthopConfig;
  tunnels->entryIs({.tunnelId = {1}});
  EXPECT_TRUE(requests->vrfHas(kDefaultVrf));
  host.crash("Mpls");
  EXPECT_TRUE(requests->vrfHas(kDefaultVrf));
  ldp->grStatusDel(kDefaultVrf);
  start();
  EXPECT_EQ(tunnels->entrys(), 0u);
  EXPECT_FALSE(requests->vrfHas(kDefaultVrf));
}

TEST_F(AgentTest, ASourceNeverGivesTwoViasOneNumber) {
  const auto transit = host.sharedMemory()->mount<Mpls::LfibStatus>("mpls/transitLfib", Kiv::Access::read);
  transit->viaSetIs(Mpls::LfibViaSet({.id = 7, .source = Source::ldp}));
  transit->extFecViaIs({.viaKey = {Source::ldp, Mpls::LfibViaType::extFec, 9}});
  transit->mplsViaIs({.viaKey = {Source::rsvp, Mpls::LfibViaType::mpls, 20}});
  config->mplsRoutingIs(true);
  start();
  for (uint32_t round = 1; round <= 3; ++round) {
    ldp->grStatusIs(kDefaultVrf);
    const auto allocator =
        Mpls::lfibViaIndexAllocatorFactory(Source::ldp, ctx().status->lfibColl(Source::ldp)->memtabLfib());
    EXPECT_EQ(allocator->getViaSetKey(Mpls::LfibViaSetType::unicast).id, 7 + round);
    EXPECT_EQ(allocator->getViaKey(Mpls::LfibViaType::mpls).index, 9 + round);
    ldp->grStatusDel(kDefaultVrf);
  }
}

TEST_F(AgentTest, ASourceBetweenTwoProtocolsUsesTheTablesOfBoth) {
  const auto of = [](Source source) { return root().lfibGenSourceColl()->lfibGen(source)->lfibGenConfig(); };
  config->mplsRoutingIs(true);
  ldp->grStatusIs(kDefaultVrf);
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
  struct Meddler final : Kiv::StateMachine {
    Meddler(const Ptr<Mpls::Api::Status>& status, const Ptr<Mpls::Config>& config) {
      watch<Mpls::Api::Status::extraForwardingInfoAttr>(status, [=](Source) { config->mplsRoutingIs(false); });
    }
    void handleInitialized() override {}
  };
  start();
  ldp->grStatusIs(kDefaultVrf);
  const auto meddler = Kiv::machine<Meddler>(ctx().mplsApiStatus, config);
  config->mplsRoutingIs(true);
  EXPECT_FALSE(config->mplsRouting());
  EXPECT_EQ(root().lfibGenSourceColl()->lfibGens(), 0u);
  EXPECT_EQ(ctx().status->lfibColls(), 12u);
  EXPECT_EQ(host.driver()->takeCommands().back(), "mpls_enable 0");
}

TEST_F(AgentTest, TellsTheDriverAndOtherAgentsWhatIsConfigured) {
  start();
  const auto runtime = shared<Mpls::MplsAgentRuntimeStatus>("routing/mpls/agentRuntimeStatus");
  const auto lfibInfo = shared<Mpls::LfibInfo>("routing/mpls/lfibInfo");
  EXPECT_THAT(host.driver()->takeCommands(), ElementsAre("mpls_enable 0"));
  EXPECT_TRUE(runtime->agentEnabled());  // until what it does at the start is done
  host.scheduler()->runUntilIdle();
  EXPECT_FALSE(runtime->agentEnabled());

  config->mplsRoutingIs(true);
  config->nexthopResolutionAllowDefaultRouteIs(true);
  EXPECT_THAT(host.driver()->takeCommands(), ElementsAre("mpls_enable 1"));
  EXPECT_TRUE(runtime->agentEnabled());
  EXPECT_TRUE(lfibInfo->nexthopResolutionAllowDefaultRoute());

  config->mplsRoutingIs(false);
  config->mplsRoutingIs(true);
  host.scheduler()->runUntilIdle();
  EXPECT_TRUE(runtime->agentEnabled());
}

TEST_F(AgentTest, LooksUpPacketsUnderExplicitNullLabelsWhereTheirFamilyIsRouted) {
  const auto ipv4 = shared<Routing::Config>("routing/config");
  const auto ipv6 = shared<Routing6::Config>("routing6/config");
  const Mpls::LfibIpLookupStatusLabelVrfAf null4{0, kDefaultVrf, Mpls::PayloadType::ipv4_};
  const Mpls::LfibIpLookupStatusLabelVrfAf null6{2, kDefaultVrf, Mpls::PayloadType::ipv6_};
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
  ldp->grStatusIs(kDefaultVrf);
  config->mplsRoutingIs(true);
  start();
  EXPECT_THAT(dump(), StartsWith("MplsGrState\n  ssoGracefulRestart=no\n"));
  EXPECT_THAT(dump(), HasSubstr("  libProducerGrColl #1\n    source=ldp\n      tunnelProducer=yes\n"));
  EXPECT_EQ(host.command("Mpls", "MplsCli", "dump_gr_state"), "Unknown command: dump_gr_state");
}

TEST_F(AgentTest, AfterASwitchoverItStartsInStages) {
  const auto startup = shared<::Agent::StartupStatus>(Cell::path("agent/startupStatus/Mpls", 0));
  const auto stages = shared<Stage::AgentStatus>(Cell::path("stageAgentStatus/switchover/Mpls", 0));
  const auto complete = [&](const std::string& stage) { return stages->complete({stages->name(), stage}); };
  const char notYet[] = "MplsAgentRoot is not initialized\n";
  start();
  for (const bool graceful : {true, false}) {
    startup->gracefulRestartDisabledIs(!graceful);
    host.switchover();
    EXPECT_EQ(dump(), notYet);
    host.scheduler()->runNext();
    EXPECT_TRUE(complete("RibInitialized"));
    EXPECT_FALSE(complete("TunnelTablesReady"));
    EXPECT_THAT(dump(), HasSubstr(graceful ? "ssoGracefulRestart=yes" : "ssoGracefulRestart=no"));

    restart();  // a stage that is complete starts the machines all the same
    EXPECT_EQ(dump(), notYet);
    host.scheduler()->runUntilIdle();
    EXPECT_TRUE(complete("TunnelTablesReady"));
    EXPECT_TRUE(complete("SystemLfibReady"));

    restart();
    EXPECT_THAT(dump(), HasSubstr("ssoGracefulRestart=no"));
  }
}

// Where the agent meets others.
const std::vector<std::string> kCorestorePaths = {
    "l3/config",
    "routing/mpls/config",
    "routing/mpls/status",
    "routing/hardware/mpls/capability",
    "routing/mpls/route/input/dynamic",
    "routing/mpls/route/input/cli",
    "routing/mpls/vrfLabel/input/dynamic",
    "routing/mpls/vrfLabel/input/cli",
    "routing/mpls/multicast/vrfLabel/input/cli",
    "routing/mpls/vrfLabel/qosMap/input/cli",
    "routing/hardware/mpls/qosMap/status",
    "routing/mpls/agentRuntimeStatus",
    "routing/mpls/lfibInfo",
    "routing/mpls/routingInfo/status",
    "mpls/config/labelRequest",
    "mpls/status",
    "mpls/labelManagerStatus",
    "segmentrouting",
    "mpls/ldp/ldpStatusColl",
    "tunnel/static/config",
    "te/segmentrouting/srtepolicy/status",
    "routing/hardware/route/status",
    "routing/hardware/status",
    "mpls/debug/lfib",
    "mpls/staticMcast/lfib",
    "l3/status/protocolAgentModelStatus",
    "ip/status",
    "ip6/status",
    "l3/nexthop-resolver/config/mpls",
    "cell/0/l3/nexthop-resolver/status/mpls",
    "l3/nexthop-resolver/config/mplsMulticast",
    "cell/0/l3/nexthop-resolver/status/mplsMulticast",
    "l3/nexthop-resolver/config/mplsLfibLdp",
    "l3/nexthop-resolver/status/mplsLfibLdp",
    "l3/nexthop-resolver/forwardingStatus",
    "l3/ldp-over-rsvp-resolver/config/mplsLfibLdp",
    "l3/ldp-over-rsvp-resolver/status/mplsLfibLdp",
    "l3/ldp-over-rsvp-resolver/forwardingStatus",
    "evpn/mplsConfig",
    "te/flexalgo/config",
    "routing/config",
    "routing6/config",
    "te/cspf/client",
    "cell/0/routing/bgp/export/vrfBgpPeerInfoStatusEntryTable",
    "routing/topoDbExport",
    "cell/0/agent/startupStatus/Mpls",
    "cell/0/stage/switchover/progress",
    "cell/0/stage/switchover/completionstatus",
    "cell/0/stageInput/switchover/Mpls",
    "cell/0/stageAgentStatus/switchover/Mpls",
};
const std::vector<std::string> kMemtabPaths = {
    "routing/status",
    "routing6/status",
    "forwardingGen/status",
    "mpls/ldp/ldpBindingTables",
    "mpls/labelBindingTables/ldp",
    "mpls/labelBindingTables/bgpLu",
    "mpls/labelBindingTables/bgpLuPlbt/1",
    "mpls/prefixViaSetIndexInfo/bgplu",
    "mpls/l3ViaSetInfo/bgplu",
    "mpls/labelBindingTables/bgpLs",
    "mpls/prefixViaSetIndexInfo/bgpLs",
    "mpls/l3ViaSetInfo/bgpLs",
    "tunnel/tunnelTable/ldp",
    "tunnel/tunnelTable/static",
    "tunnel/tunnelTable/tiLfa",
    "vrf/vrfIdMapStatus",
    "routing/multicast/vpn/intfStatus",
    "mpls/protoLfibInputDir/bgpL2Evpn",
    "mpls/protoLfibInputDir/bgpL3Vpn",
    "mpls/protoLfibInputDir/rsvp",
    "mpls/protoLfibInputDir/rsvpAlt",
    "mpls/protoLfibInputDir/mldp",
    "mpls/protoLfibInputDir/bgpLu",
    "mpls/protoLfibInputDir/srtepolicy",
    "mpls/protoLfibInputDir/srp2mp",
    "mpls/protoLfibInputDir/gribi",
    "mpls/protoLfibInputDir/pseudowire",
    "mpls/decapLfib",
    "mpls/transitLfib",
    "mpls/pseudowireLfib",
    "mpls/evpnEthernetSegmentFilterLfib",
    "hardware/mpls/lfib",
    "mpls/decapLfibHwStatus",
    "mpls/systemLfibHwStatus",
};

TEST(AgentMountTest, StartsWithAnySingleMountRefused) {
  setenv("RINGLOG_DISABLE", "", 1);
  const auto startWithout = [](bool shared, const std::string& path) {
    SCOPED_TRACE(path);
    Lumo::ReportedLines lines;
    AgentBase::Host host;
    (shared ? host.sharedMemory() : host.corestore())->mount(path, "AgentTest::Stranger", Kiv::Access::read);
    EXPECT_TRUE(host.start("Mpls", "MplsAgent::Agent"));
    EXPECT_THAT(lines.take(), ElementsAre(HasSubstr(" can't mount " + path + " as ")));

    const auto config = host.corestore()->entity<Mpls::Config>("routing/mpls/config");
    const auto ldp = host.corestore()->entity<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl");
    if (config) config->mplsRoutingIs(true);
    if (ldp) ldp->grStatusIs(kDefaultVrf);
    host.scheduler()->runFor(60);
    EXPECT_THAT(host.driver()->takeCommands(), Contains(config ? "mpls_enable 1" : "mpls_enable 0"));
    EXPECT_THAT(host.command("Mpls", "MplsCli", "DUMP_GR_STATE"),
                HasSubstr(config && ldp ? "libProducerGrColl #1" : "libProducerGrColl #0"));
    host.stop("Mpls");
    EXPECT_THAT(lines.take(), IsEmpty());
  };
  for (const auto& path : kCorestorePaths) startWithout(false, path);
  for (const auto& path : kMemtabPaths) startWithout(true, path);
}

TEST(AgentMountTest, ReadsTheFibWhereItIsPublished) {
  setenv("RINGLOG_DISABLE", "", 1);
  for (const bool oneTable : {true, false}) {
    for (const auto mode : {L3::FecMode::separate, L3::FecMode::unified}) {
      const Kiv::ToggleHeld toggle("FibGenMountPath", "RoutingLib.json", oneTable);
      AgentBase::Host host;
      host.corestore()->mount<L3::Config>("l3/config", Kiv::Access::write)->fecModeIs(mode);
      host.start("Mpls", "AgentTest::Watched");
      const RootContext& ctx = *Watched::running->ctx();
      const std::string table = mode == L3::FecMode::unified ? "/unifiedStatus" : "/status";
      const auto at = [&](const std::string& family) { return host.sharedMemory()->entity(family + table); };
      EXPECT_EQ(ctx.forwardingGenStatus, at("forwardingGen"));
      EXPECT_EQ(ctx.forwardingStatus, at("forwarding"));
      EXPECT_EQ(ctx.forwarding6Status, at("forwarding6"));
      EXPECT_EQ(static_cast<bool>(ctx.forwardingGenStatus), oneTable);
      EXPECT_EQ(static_cast<bool>(ctx.forwardingStatus), !oneTable);

      Lumo::ReportedLines lines;
      host.corestore()
          ->entity<L3::Config>("l3/config")
          ->fecModeIs(mode == L3::FecMode::unified ? L3::FecMode::separate : L3::FecMode::unified);
      EXPECT_THAT(lines.take(), ElementsAre(HasSubstr("Restart the agent")));
      Kiv::logPauses();
    }
  }
}

}  // namespace
}  // namespace MplsAgent
