#include "MplsAgent/lfibgen/FecTunnels.h"

#include <gmock/gmock.h>

#include "platform/kiv/value/Text.h"
#include "testbed/TestLfibGen.h"

namespace MplsAgent {
namespace {

using namespace Tunnel::TunnelTable;
using testing::ElementsAre;
using testing::IsEmpty;

struct LdpTunnelsTest : testing::Test {
  void SetUp() override { start(); }
  void start() {
    tunnels = fecTunnelsFactory(Mpls::LFib::Source::ldp, {}, table, scheduler);
    bool adopted = false;
    tunnels->adopt(walks, [&] { adopted = true; });
    scheduler->runUntilIdle();
    ASSERT_TRUE(adopted);
  }
  void publish(const char* fec, uint32_t labels = 1) {
    Mpls::ViaSet viaSet;
    for (uint32_t i = 0; i < labels; ++i)
      viaSet.viaIs({.labelAction = Zonet::MplsLabelAction::swap, .labelStack = {200 + i}, .intf = intf});
    tunnels->publish(*Lumo::make<FecConfig>(Mpls::FwdEqvClass(fec)), viaSet, false, false);
  }
  // "1 10.0.0.1/32"
  std::vector<std::string> entries() const {
    std::vector<std::string> result;
    for (const LdpTunnelTableEntry& entry : table->entry())
      result.push_back(std::to_string(entry.tunnelId.index()) + " " + entry.tep.stringValue());
    std::sort(result.begin(), result.end());
    return result;
  }

  const Kiv::Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Kiv::Ptr<LdpTunnelTable> table = Lumo::make<LdpTunnelTable>();
  Zok::WalkQueue walks{nullptr, scheduler, "walks"};
  Kiv::Ptr<FecTunnels> tunnels;
  Zonet::IntfId intf{"Ethernet1"};
};

TEST_F(LdpTunnelsTest, AnEntrySaysHowToReachTheFec) {
  const auto fecConfig = Lumo::make<FecConfig>(Mpls::FwdEqvClass("10.0.0.1/32"));
  fecConfig->metricPrefIs({10, 110});
  const Zonet::IpGenAddr nextHop("10.0.1.2");
  const Zonet::IntfId tunnel = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(9);
  Mpls::ViaSet viaSet;
  viaSet.viaIs({.nextHop = nextHop,
                .labelAction = Zonet::MplsLabelAction::swap,
                .labelStack = {200},
                .intf = intf,
                .fibViaFlag = 1});
  viaSet.viaIs({.nextHop = nextHop, .labelAction = Zonet::MplsLabelAction::pop, .labelStack = {3}, .intf = tunnel});
  tunnels->publish(*fecConfig, viaSet, true, true);
  const LdpTunnelTableEntry entry = table->entry({0x300000000001});
  EXPECT_EQ(entry.metricPref, fecConfig->metricPref());
  EXPECT_EQ(entry.tunnelPref, 55u);
  EXPECT_EQ(entry.tep, fecConfig->fwdEqvClass().prefix());
  EXPECT_TRUE(entry.ucmp);
  using Zonet::MplsLabelAction::push;
  EXPECT_THAT(std::vector(entry.via.begin(), entry.via.end()),
              ElementsAre(MplsVia{{}, 0, tunnel, {push, true, {3}}}, MplsVia{nextHop, 1, intf, {push, true, {200}}}));
}

TEST_F(LdpTunnelsTest, TakesTheFirst600Vias) {
  publish("10.0.0.1/32", 700);
  EXPECT_EQ((*table->entry().begin()).via.size(), kMaxVias);
}

TEST_F(LdpTunnelsTest, AFecKeepsItsIdAlsoAfterACrash) {
  publish("10.0.0.1/32");
  publish("10.0.0.2/32");
  tunnels->withdraw(Mpls::FwdEqvClass("10.0.0.1/32"));
  publish("10.0.0.1/32");
  EXPECT_THAT(entries(), ElementsAre("1 10.0.0.1/32", "2 10.0.0.2/32"));

  Kiv::abandon(std::exchange(tunnels, nullptr));
  start();
  publish("10.0.0.3/32");
  publish("10.0.0.2/32");
  tunnels->withdraw(Mpls::FwdEqvClass("10.0.0.1/32"));  // it may come back soon
  scheduler->runFor(59.9);
  EXPECT_THAT(entries(), ElementsAre("1 10.0.0.1/32", "2 10.0.0.2/32", "3 10.0.0.3/32"));
  scheduler->runFor(0.1);
  EXPECT_THAT(entries(), ElementsAre("2 10.0.0.2/32", "3 10.0.0.3/32"));
  tunnels->withdraw(Mpls::FwdEqvClass("10.0.0.2/32"));
  EXPECT_THAT(entries(), ElementsAre("3 10.0.0.3/32"));

  tunnels = nullptr;
  EXPECT_THAT(entries(), IsEmpty());
}

// A generator of IS-IS for one address family; both have the same tables.
struct IsisTunnels : TestLfibGen {
  explicit IsisTunnels(Source source, const IsisTunnels* sibling = nullptr) : TestLfibGen(source) {
    if (sibling) {
      config->srTunnelTableIs(sibling->config->srTunnelTable());
      config->srTunnelIdxAllocIs(sibling->config->srTunnelIdxAlloc());
    }
    config->flexAlgoTunnelTableIs(sibling ? sibling->config->flexAlgoTunnelTable() : Lumo::make<FlexAlgoTunnelTable>());
    config->flexAlgoTunnelIdxAllocIs(sibling ? sibling->config->flexAlgoTunnelIdxAlloc()
                                             : Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
    start();
  }
  Ptr<FecConfig> reachableFecIs(const Fec& fec, uint32_t label = 100) {
    peerLabelIs(1, fec, {200});
    const auto fecConfig = fecIs(fec, {{label}});
    scheduler->runUntilIdle();
    return fecConfig;
  }
  // "b00000000001 10.0.0.1/32", those of a flexible algorithm last.
  std::vector<std::string> tunnelsOfBoth() const {
    std::vector<std::string> result;
    const auto add = [&](const IgpTunnelTable& table) {
      const size_t from = result.size();
      for (const SrTunnelTableEntry& entry : table.entry())
        result.push_back(Testbed::text(entry.tunnelId, ' ', entry.tep));
      std::sort(result.begin() + static_cast<ptrdiff_t>(from), result.end());
    };
    add(*config->srTunnelTable());
    add(*config->flexAlgoTunnelTable());
    return result;
  }
};

TEST(SrTunnels, AddressFamiliesShareTheTablesAndLookAfterTheirOwn) {
  using Source = Mpls::LFib::Source;
  IsisTunnels v4(Source::isisSrV4Prefix), v6(Source::isisSrV6Prefix, &v4);
  const Mpls::FwdEqvClass plain("10.0.0.1/32");
  v4.reachableFecIs(plain);
  v6.reachableFecIs(Mpls::FwdEqvClass("2001:db8::1/128"));
  v4.reachableFecIs(Mpls::FwdEqvClass("10.0.0.1/32 algorithm 128"), 101);
  v6.reachableFecIs(Mpls::FwdEqvClass("2001:db8::1/128 algorithm 129"), 101);
  const auto all = ElementsAre("0xb00000000001 10.0.0.1/32", "0xb80000000002 2001:db8::1/128",
                               "0x1540000000001 10.0.0.1/32", "0x15c0800000002 2001:db8::1/128");
  EXPECT_THAT(v4.tunnelsOfBoth(), all);
  v4.fecConfigMap->fecConfigDel(plain);
  v4.scheduler->runUntilIdle();
  EXPECT_EQ(v4.tunnelsOfBoth().size(), 3u);
  v4.reachableFecIs(plain);
  EXPECT_THAT(v4.tunnelsOfBoth(), all);

  // After a crash the FECs have their ids again, whoever asks first. What is not claimed stays a minute.
  v4.crash();
  v4.config->srTunnelIdxAllocIs(Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
  v4.config->flexAlgoTunnelIdxAllocIs(Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
  v4.fecConfigMap->fecConfigDel(plain);
  v4.start();
  v4.reachableFecIs(Mpls::FwdEqvClass("10.0.0.2/32"), 102);
  v4.reachableFecIs(Mpls::FwdEqvClass("10.0.0.2/32 algorithm 128"), 103);
  v4.scheduler->runFor(59.9);
  EXPECT_THAT(v4.tunnelsOfBoth(), testing::Contains("0xb00000000001 10.0.0.1/32"));
  v4.scheduler->runFor(0.1);
  EXPECT_THAT(v4.tunnelsOfBoth(),
              ElementsAre("0xb00000000002 10.0.0.2/32", "0xb80000000002 2001:db8::1/128", "0x1540000000001 10.0.0.1/32",
                          "0x1540000000002 10.0.0.2/32", "0x15c0800000002 2001:db8::1/128"));
  v4.generator = nullptr;
  v4.tunnels = nullptr;
  EXPECT_THAT(v4.tunnelsOfBoth(), ElementsAre("0xb80000000002 2001:db8::1/128", "0x15c0800000002 2001:db8::1/128"));
}

TEST(SrTunnels, PointToTheAdjacencyWhenAllViasTreatPacketsAlike) {
  IsisTunnels gen(Mpls::LFib::Source::isisSrV4Prefix);
  const Mpls::FwdEqvClass fec("10.0.0.1/32");
  const auto fecConfig = gen.reachableFecIs(fec);
  const auto vias = [&] {
    gen.scheduler->runUntilIdle();
    const SrTunnelTableEntry entry = *gen.config->srTunnelTable()->entry().begin();
    EXPECT_EQ(entry.tunnelPref, 65u);
    return std::vector(entry.via.begin(), entry.via.end());
  };
  using Zonet::MplsLabelAction::push;
  const Zonet::IntfId tunnel = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(9);
  fecConfig->viaIs({.nextHop = gen.via(2).nextHop, .intf = tunnel}, gen.router(1));
  fecConfig->adjFecIdIs({7});
  fecConfig->changeNumInc(1);
  const auto each = testing::UnorderedElementsAre(MplsVia{gen.via(1).nextHop, 0, gen.via(1).intf, {push, false, {200}}},
                                                  MplsVia{gen.via(2).nextHop, 0, tunnel, {push, false, {200}}});
  const auto adjacency = [](uint64_t id, uint32_t label) {
    return ElementsAre(MplsVia{{}, 0, Memtab::Fib::FecId::fecIdToHierarchicalIntfId({id}), {push, false, {label}}});
  };
  EXPECT_THAT(vias(), each);
  gen.hardware->lfibOptimizationSupportedIs(true);
  EXPECT_THAT(vias(), adjacency(7, 200));
  gen.config->optimizeMplsTunnelsIs(false);
  EXPECT_THAT(vias(), each);
  gen.hardware->tunnelFecIdConversionIs(true);
  gen.config->optimizeMplsTunnelsIs(true);
  EXPECT_THAT(vias(), adjacency(uint64_t{25} << 56 | 7, 200));
  gen.peerLabelIs(1, fec, {Zonet::MplsLabel::implicitNull});
  EXPECT_THAT(vias(), adjacency(uint64_t{25} << 56 | 7, 3));

  // The second router takes another label, or none; there is no adjacency.
  fecConfig->viaIs(gen.via(3), gen.router(3));
  fecConfig->changeNumInc(1);
  EXPECT_EQ(vias().size(), 2u);
  gen.peerLabelIs(3, fec, {300});
  EXPECT_EQ(vias().size(), 3u);
  fecConfig->viaDel(gen.via(3));
  fecConfig->adjFecIdIs({});
  fecConfig->changeNumInc(1);
  EXPECT_EQ(vias().size(), 2u);
}

TEST(SrTunnels, AnIgpWithoutFlexibleAlgorithmsHasNoTunnelsForThem) {
  TestLfibGen gen(Mpls::LFib::Source::ospfSrV4Prefix);
  gen.start();
  const Mpls::FwdEqvClass fec("10.0.0.1/32 algorithm 128");
  gen.peerLabelIs(1, fec, {200});
  gen.fecIs(fec, {{100}});
  gen.scheduler->runUntilIdle();
  EXPECT_EQ(gen.routes().size(), 1u);
  EXPECT_EQ(gen.config->srTunnelTable()->entrys(), 0u);
}

}  // namespace
}  // namespace MplsAgent
