#include "MplsAgent/agent/LabelSources.h"

#include <gmock/gmock.h>

#include <random>

namespace MplsAgent {
namespace {

using Mpls::LFib::Source;
using testing::UnorderedElementsAreArray;

struct LabelSourcesTest : testing::Test {
  Kiv::Ptr<RootContext> ctx = Lumo::make<RootContext>(Lumo::make<Kiv::EntityManager>("corestore", "Mpls"),
                                                      Lumo::make<Kiv::EntityManager>("memtab", "Mpls"),
                                                      Lumo::make<Zok::TaskScheduler>(), Lumo::make<Zok::IoctlDrvFab>());
  Kiv::Ptr<MplsGrState> grState = Lumo::make<MplsGrState>();
  LabelSources sources{ctx, grState};

  template <class Entries>
  static std::vector<Source> keys(const Entries& entries) {
    std::vector<Source> result;
    for (auto& entry : entries) result.push_back(entry.source());
    return result;
  }
};

TEST_F(LabelSourcesTest, AreOnExactlyWhileTheirProtocolsAre) {
  std::mt19937 random(1);
  for (int step = 0; step < 200; ++step) {
    const ProtocolStatus now{random() % 2 > 0, random() % 2 > 0, random() % 2 > 0, random() % 2 > 0};
    SCOPED_TRACE(testing::Message() << "mpls " << now.mplsEnabled << " ldp " << now.ldpEnabled << " bgp "
                                    << now.bgpEnabled << " srTe " << now.srTeEnabled);
    std::vector<Source> bundles, instances;
    if (now.mplsEnabled) bundles.push_back(Source::bgpLu);
    if (now.mplsEnabled && now.ldpEnabled)
      bundles.insert(bundles.end(), {Source::ldp, Source::bgpLuToLdp, Source::ldpToBgpLu});
    if (now.mplsEnabled && now.bgpEnabled) bundles.push_back(Source::bgpLinkState);
    instances = bundles;
    for (unsigned source : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 34})
      instances.push_back(Mpls::LFib::SourceInstance(source));

    sources.lfibGenSourceSetup(now);
    EXPECT_THAT(keys(std::as_const(*ctx->status).lfibColl()), UnorderedElementsAreArray(instances));
    EXPECT_THAT(keys(std::as_const(*sources.lfibGenSourceColl()).lfibGen()), UnorderedElementsAreArray(bundles));
    EXPECT_EQ(grState->libProducerGrCollHas(Source::ldp), now.mplsEnabled && now.ldpEnabled);
    if (now.mplsEnabled && now.srTeEnabled) instances.insert(instances.end(), {Source::srTePolicy, Source::srP2mp});
    EXPECT_EQ(ctx->status->lfibMemtabInput()->lfibs(), instances.size());
    for (Source source : instances) EXPECT_TRUE(ctx->status->lfibMemtabInput()->lfibHas(source)) << source;
  }
}

TEST_F(LabelSourcesTest, LeadFromTheBindingsOfOneProtocolToThePeersOfAnother) {
  sources.lfibGenSourceSetup({.mplsEnabled = true, .ldpEnabled = true});
  const auto config = [&](Source source) { return sources.lfibGenSourceColl()->lfibGen(source)->lfibGenConfig(); };
  const auto ldp = config(Source::ldp), bgpLu = config(Source::bgpLu);
  EXPECT_EQ(config(Source::ldpToBgpLu)->localLabelBindingTable(), ldp->localLabelBindingTable());
  EXPECT_EQ(config(Source::ldpToBgpLu)->peerLabelBindingTable(), bgpLu->peerLabelBindingTable());
  EXPECT_EQ(config(Source::ldpToBgpLu)->intfIpToId(), bgpLu->intfIpToId());
  EXPECT_EQ(config(Source::bgpLuToLdp)->localLabelBindingTable(), bgpLu->localLabelBindingTable());
  EXPECT_EQ(config(Source::bgpLuToLdp)->peerLabelBindingTable(), ldp->peerLabelBindingTable());

  sources.lfibGenSourceSetup({.mplsEnabled = true, .ldpEnabled = true, .bgpEnabled = true});
  EXPECT_EQ(config(Source::ldp), ldp);
  sources.lfibGenSourceSetup({.mplsEnabled = true});
  sources.lfibGenSourceSetup({.mplsEnabled = true, .ldpEnabled = true});
  EXPECT_NE(config(Source::ldp)->localLabelBindingTable(), ldp->localLabelBindingTable());
}

}  // namespace
}  // namespace MplsAgent
