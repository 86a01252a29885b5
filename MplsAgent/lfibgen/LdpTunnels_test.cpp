#include "MplsAgent/lfibgen/LdpTunnels.h"

#include <gmock/gmock.h>

#include "platform/kiv/value/Text.h"

namespace MplsAgent {
namespace {

using namespace Tunnel::TunnelTable;
using testing::ElementsAre;
using testing::IsEmpty;

struct LdpTunnelsTest : testing::Test {
  void SetUp() override { start(); }
  void start() {
    tunnels = Kiv::machine<LdpTunnels>(table, scheduler);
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
  Kiv::Ptr<LdpTunnels> tunnels;
  Zonet::IntfId intf{"Ethernet1"};
};

TEST_F(LdpTunnelsTest, AnEntrySaysHowToReachTheFec) {
  const auto fecConfig = Lumo::make<FecConfig>(Mpls::FwdEqvClass("10.0.0.1/32"));
  fecConfig->metricPrefIs({10, 110});
  const Zonet::IpGenAddr nextHop("10.0.1.2");
  const Zonet::IntfId tunnel = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(9);
  Mpls::ViaSet viaSet;
  viaSet.viaIs({nextHop, Zonet::MplsLabelAction::swap, {200}, intf, {}, 1});
  viaSet.viaIs({nextHop, Zonet::MplsLabelAction::pop, {3}, tunnel});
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

}  // namespace
}  // namespace MplsAgent
