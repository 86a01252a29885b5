/*
 * Switches MPLS routing, LDP, the BGP peers and SR-TE on in-memory entities and checks what
 * MplsAgentRoot makes of them: the label sources in ctx->status, the commands to the driver, and
 * agentEnabled(). The fixture holds the inputs, the scheduler and the driver and hands them to the
 * root through ctx. The sources must follow within the change itself, while agentEnabled() goes
 * off only after the scheduler has run.
 */
#include "MplsAgent/agent/MplsAgentRoot.h"

#include <gmock/gmock.h>

#include <random>

namespace MplsAgent {
namespace {

using Mpls::LFib::Source;
using testing::ElementsAre;
using testing::UnorderedElementsAreArray;

// The root with everything that it works on.
struct MplsAgentRootTest : testing::Test {
  const Kiv::Ptr<Kiv::EntityManager> corestore = Lumo::make<Kiv::EntityManager>("corestore", "other");
  const Kiv::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Kiv::Ptr<Zok::IoctlDrvFab> driver = Lumo::make<Zok::IoctlDrvFab>();
  const Kiv::Ptr<const RootContext> ctx = Lumo::make<RootContext>(
      corestore->forAgent("Mpls"), Lumo::make<Kiv::EntityManager>("memtab", "Mpls"), scheduler, driver);
  const Kiv::Ptr<Mpls::Config> config = corestore->entity<Mpls::Config>("routing/mpls/config");
  const Kiv::Ptr<Ldp::LdpStatusColl> ldp = corestore->entity<Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl");
  const Kiv::Ptr<SrTePolicy::Status> srTe =
      corestore->entity<SrTePolicy::Status>("te/segmentrouting/srtepolicy/status");
  const Kiv::Ptr<Kiv::Dir> bgpPeers =
      corestore->entity<Kiv::Dir>(Cell::path("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable", 0));

  // Works out the sources from the inputs as they stand. With MPLS, LDP and SR-TE on and no BGP
  // peers there are 12 fixed ones, bgpLu and three for LDP, so 16 instances, but 18 memtab inputs.
  void expectSources() const {
    const bool mpls = config->mplsRouting(), ldpOn = ldp->grStatusHas({L3::DEFAULT_NS});
    std::vector<Source> expected;
    for (unsigned source : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 34})
      expected.push_back(Mpls::LFib::SourceInstance(source));
    if (mpls) expected.push_back(Source::bgpLu);
    if (mpls && ldpOn) expected.insert(expected.end(), {Source::ldp, Source::bgpLuToLdp, Source::ldpToBgpLu});
    if (mpls && bgpPeers->entityPtrHas("default")) expected.push_back(Source::bgpLinkState);
    std::vector<Source> instances, inputs;
    for (auto& instance : std::as_const(*ctx->status).lfibColl()) instances.push_back(instance.source());
    EXPECT_THAT(instances, UnorderedElementsAreArray(expected));
    // These two have an input but no instance, so they join the list after the instances have been
    // compared.
    if (mpls && srTe->enabled()) expected.insert(expected.end(), {Source::srTePolicy, Source::srP2mp});
    for (auto& [source, lfib] : ctx->status->lfibMemtabInput()->lfib()) inputs.push_back(source);
    EXPECT_THAT(inputs, UnorderedElementsAreArray(expected));
  }
};

TEST_F(MplsAgentRootTest, HasExactlyTheSourcesOfTheProtocolsThatAreOn) {
  const auto root = Kiv::machine<MplsAgentRoot>(ctx, false);
  std::mt19937 random(1);
  for (int step = 0; step < 300; ++step) {
    switch (random() % 4) {
      case 0:
        config->mplsRoutingIs(!config->mplsRouting());
        break;
      case 1:
        // Deletes the entry or, if there was none, makes it, so that the step flips LDP.
        if (!ldp->grStatusDel({L3::DEFAULT_NS})) ldp->grStatusIs({L3::DEFAULT_NS});
        break;
      case 2:
        if (!bgpPeers->deleteEntity("default"))
          bgpPeers->createEntity("Routing::Bgp::BgpPeerInfoStatusEntryTable", "default");
        break;
      default:
        srTe->enabledIs(!srTe->enabled());
    }
    // The scheduler hasn't run, so a source that a later task switches would fail here.
    expectSources();
  }
}

TEST_F(MplsAgentRootTest, ConfigurationThatChangesWhileASourceIsSetUpHolds) {
  struct Meddler final : Kiv::StateMachine {
    Meddler(const Kiv::Ptr<Mpls::Api::Status>& status, Kiv::Ptr<Mpls::Config> config) {
      // Turns routing off from inside a notice, while the root is still switching sources on.
      watch<Mpls::Api::Status::extraForwardingInfoAttr>(status, [=](Source) { config->mplsRoutingIs(false); });
    }
    void handleInitialized() override {}
  };
  const auto root = Kiv::machine<MplsAgentRoot>(ctx, false);
  const auto meddler = Kiv::machine<Meddler>(ctx->mplsApiStatus, config);
  ldp->grStatusIs({L3::DEFAULT_NS});
  config->mplsRoutingIs(true);
  // Shows that Meddler did step in; otherwise the next check would say nothing about nested
  // changes.
  EXPECT_FALSE(config->mplsRouting());
  expectSources();
}

TEST_F(MplsAgentRootTest, TellsDriverAndOthersWhetherMplsIsOn) {
  const auto root = Kiv::machine<MplsAgentRoot>(ctx, false);
  // A reference, so the checks below read the value of the moment.
  const bool& enabled = ctx->agentRuntimeStatus->agentEnabled();
  EXPECT_THAT(driver->takeCommands(), ElementsAre("mpls_enable 0"));
  EXPECT_TRUE(enabled);
  scheduler->runUntilIdle();
  EXPECT_FALSE(enabled);

  config->mplsRoutingIs(true);
  EXPECT_THAT(driver->takeCommands(), ElementsAre("mpls_enable 1"));
  EXPECT_TRUE(enabled);

  // Off and on before the scheduler runs: the driver hears of both, and agentEnabled() holds.
  config->mplsRoutingIs(false);
  config->mplsRoutingIs(true);
  scheduler->runUntilIdle();
  EXPECT_THAT(driver->takeCommands(), ElementsAre("mpls_enable 0", "mpls_enable 1"));
  EXPECT_TRUE(enabled);
}

}  // namespace
}  // namespace MplsAgent
