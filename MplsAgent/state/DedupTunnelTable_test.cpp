/*
 * Runs computeBackup and DedupTunnelTable against a TiLfaTunnelTable and checks the entries that
 * they leave there. The tests cover the labels on the primary and the repair path, the sharing and
 * removal of tunnels, and the change to a new DedupTunnelTable over the same tunnel table. An
 * entry is looked up by the tunnel number inside the interface of the bypass via.
 */
#include "MplsAgent/state/DedupTunnelTable.h"

#include <gtest/gtest.h>

#include "platform/kiv/value/Text.h"

namespace {
using namespace MplsAgent::TiLfa;
using Kiv::Ptr;
using Tunnel::TunnelTable::TiLfaTunnelTable;
using Tunnel::TunnelTable::TunnelId;
using Zonet::IntfId;
using Zonet::IpGenAddr;
using Zonet::MplsLabelAction;
using Stack = Zonet::BoundedMplsLabelStack;  // bottom first

// The number that the first tunnel gets in an empty table.
constexpr uint64_t kFirstId = 0xc00000000000;

class DedupTunnelTableTest : public testing::Test {
 protected:
  Backup protect(uint32_t primaryLabel, uint32_t qNodeLabel, const Stack& repair = {5056, 400035}) {
    // Label 3 is the implicit null of MPLS, so a via with it pops instead of swapping.
    const Mpls::Via primary{.nextHop = IpGenAddr("198.51.100.2"),
                            .labelAction = primaryLabel == 3 ? MplsLabelAction::pop : MplsLabelAction::swap,
                            .labelStack = {primaryLabel},
                            .intf = IntfId("Ethernet1")};
    return computeBackup(*tunnels, primary, {{}, IpGenAddr("198.51.100.6"), IntfId("Ethernet4"), repair}, qNodeLabel);
  }

  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Ptr<TiLfaTunnelTable> table = Lumo::make<TiLfaTunnelTable>();
  Ptr<DedupTunnelTable> tunnels = Lumo::make<DedupTunnelTable>(table);
};

// In the third case the via expects 200 but the Q node 600: the route pops, the tunnel puts on
// 200, and the repair path carries 600 beneath 50 and 40. In the last case a repair stack of 3
// alone gives way to 600.
TEST_F(DedupTunnelTableTest, EachWayGetsTheLabelThatItsRouterExpects) {
  const struct {
    uint32_t primary, qNode;
    Stack repair;
    uint32_t ofRoute, ofVia;
    Stack ofBackupVia;
  } cases[] = {
      {200, 200, {50, 40}, 200, 3, {50, 40}},
      {3, 3, {50, 40}, 3, 3, {50, 40}},
      {200, 600, {50, 40}, 3, 200, {600, 50, 40}},
      {3, 600, {40}, 3, 3, {600, 40}},
      {200, 3, {40}, 3, 200, {3, 40}},
      {200, 3, {3}, 3, 200, {3, 3}},
      {200, 600, {3}, 3, 200, {600}},
  };
  for (const auto& c : cases) {
    const Backup backup = protect(c.primary, c.qNode, c.repair);
    const TiLfaTunnelTableEntry entry = table->entry({Zonet::DynamicTunnelIntfId::tunnelId(backup.bypassVia.intf)});
    EXPECT_EQ(backup.bypassVia.labelAction, c.ofRoute == 3 ? MplsLabelAction::pop : MplsLabelAction::swap);
    EXPECT_EQ(backup.bypassVia.labelStack, Stack{c.ofRoute});
    EXPECT_EQ(entry.via.labelOperation.labelStack, Stack{c.ofVia});
    EXPECT_EQ(entry.via.intf, IntfId("Ethernet1"));
    EXPECT_EQ(entry.backupVia.labelOperation.labelStack, c.ofBackupVia);
    EXPECT_EQ(entry.backupVia.intf, IntfId("Ethernet4"));
  }
  EXPECT_FALSE(protect(200, 600, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13}));
}

TEST_F(DedupTunnelTableTest, ATunnelStandsForItsLastRouteAndItsNumberDoesNotComeBack) {
  // For each route the via and the Q node expect the same label, so the tunnel adds only the
  // repair stack, and 200 and 201 can share it.
  Backup first = protect(200, 200), second = protect(201, 201);
  EXPECT_EQ(first.tunnel, second.tunnel);
  first = {};
  EXPECT_TRUE(table->entryHas({kFirstId}));
  second = {};
  EXPECT_EQ(table->entrys(), 0u);
  EXPECT_EQ(protect(200, 200).tunnel->tunnelId(), TunnelId{kFirstId + 1});
}

struct Life final : Kiv::Entity {
  Ptr<DedupTunnelTable> tunnels;
  KIV_MAP(uint32_t, Ptr<const DedupTunnel>, route)
};

// A few holders end inside the crash, many only later, when the next run is at work.
TEST_F(DedupTunnelTableTest, ACrashWithdrawsNothingAndTheNextRunNumbersOn) {
  uint64_t next = kFirstId;
  for (const uint32_t routes : {3u, 1500u}) {
    auto run = Lumo::make<Life>();
    // The Q node labels all differ, so no two routes share a tunnel.
    for (uint32_t i = 0; i < routes; ++i) run->routeIs(i, protect(200, 1000 + i).tunnel);
    run->tunnels = std::move(tunnels);
    Kiv::abandon(std::move(run));
    EXPECT_EQ(table->entrys(), routes);

    tunnels = Lumo::make<DedupTunnelTable>(table);
    const Backup backup = protect(200, 1000);
    tunnels->removeStaleTunnels();
    scheduler->runUntilIdle();
    // In the first round the old run has kFirstId to kFirstId + 2 and the new tunnel gets kFirstId
    // + 3, so the second round starts at kFirstId + 4.
    EXPECT_EQ(backup.tunnel->tunnelId(), TunnelId{next + routes});
    EXPECT_EQ(table->entrys(), 1u);
    next += routes + 1;
  }
}

}  // namespace
