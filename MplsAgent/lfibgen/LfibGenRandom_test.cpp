/*
 * Feeds the label route generator random changes, crashes and partial scheduler runs, and then
 * compares its output with a model. change() writes each input both to the model arrays and to the
 * tables that the generator reads, and check() derives the expected routes from the model alone.
 * An input added in only one of the two places would therefore make them disagree. The comparison
 * is made once per seed, after the changes have stopped and the scheduler has run on.
 */
#include <gmock/gmock.h>

#include "MplsAgent/fec/FecConfigSm.h"
#include "platform/kiv/system/Log.h"
#include "platform/lumo/Report.h"
#include "testbed/Observer.h"
#include "testbed/Seeds.h"
#include "testbed/TestLfibGen.h"
#include "testbed/random/Dice.h"

namespace MplsAgent {
namespace {

constexpr int kFecs = 6, kVias = 3, kRouters = 3;

// Changes all that label routes are made from, at random, and knows what they must be in the end.
struct RandomInputs : TestLfibGen, Testbed::Dice {
  explicit RandomInputs(std::mt19937& numbers) : Dice{numbers} {
    scheduler->sliceIs(1 + below(5));
    config->intfIpToIdIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
    fecConfigSm = Kiv::machine<FecConfigSm>(config, fecConfigMap, routingInfo, scheduler);
    // Lets the generator's own writes to the LFIB and the tunnel table set off further input
    // changes, so that inputs also change in response to its work and not just between steps.
    const auto meddle = [this](auto&) {
      if (oneIn(8)) change();
    };
    meddler->watch<Mpls::LfibStatus::lfibRouteAttr>(lfib, meddle);
    meddler->watch<Tunnel::TunnelTable::LdpTunnelTable::entryAttr>(tunnelTable, meddle);
  }

  static Fec fec(int number) { return Fec("10.0.0." + std::to_string(number) + "/32"); }

  struct FecInput {
    bool present = false, filtered = false;
    std::set<uint32_t> labels;
    std::set<int> vias;
  };
  struct PeerInput {
    uint32_t label = 0;  // none
    bool filtered = false;
  };
  FecInput fecs[kFecs];
  // Row 0 belongs to no router and keeps its defaults, because change() draws routers from 1 to 3.
  // expectedRoute() can thus index by routerBehind even when that is 0.
  PeerInput peers[kRouters + 1][kFecs];
  uint8_t routerBehind[kVias] = {};  // 0: not known
  bool disabled[kVias] = {};

  void change() {
    const auto f = static_cast<int>(below(kFecs)), v = static_cast<int>(below(kVias));
    const auto r = static_cast<uint8_t>(1 + below(kRouters));
    FecInput& input = fecs[f];
    PeerInput& peer = peers[r][f];
    const auto peerTable = config->peerLabelBindingTable()->bindingTableIs(router(r));
    switch (below(9)) {
      case 0:
        input.present = below(4);
        return updateFec(f);
      // Two of the nine draws end here, so labels change twice as often as other inputs. FECs draw
      // from the same eight labels, which makes them compete. Label 3 is implicit null and must
      // never get a route.
      case 1:
      case 2:
        input.labels.clear();
        for (uint32_t label : {3, 100, 101, 102, 103, 104, 105, 106})
          if (below(4) == 0) input.labels.insert(label);
        return updateFec(f);
      case 3:
        if (!input.vias.erase(v)) input.vias.insert(v);
        return updateFec(f);
      case 4:
        if ((routerBehind[v] = below(3) ? r : 0))
          config->intfIpToId()->intfIpToIdIs(via(v).nextHop, router(r));
        else
          config->intfIpToId()->intfIpToIdDel(via(v).nextHop);
        return;
      case 5:
        if ((disabled[v] = below(4) == 0))
          routingInfo->mplsRoutingDisabledIntfIs(via(v).intf);
        else
          routingInfo->mplsRoutingDisabledIntfDel(via(v).intf);
        return;
      case 6:
        peer.filtered = below(4) == 0;
        return peerTable->filteredFecIs(fec(f), peer.filtered);
      case 7:
        input.filtered = below(4) == 0;
        return config->localLabelBindingTable()->filteredFecIs(fec(f), input.filtered);
      default:
        // One draw in three gives no label. The others give 3, which is expected as a pop, or 4 or
        // 5, expected as a swap.
        peer.label = below(3) ? 3 + below(3) : 0;
        if (peer.label)
          peerLabelIs(r, fec(f), {peer.label});
        else
          peerTable->bindingDel(fec(f));
    }
  }

  // The binding, and the next hops that a resolver finds for it.
  void updateFec(int f) {
    // The model keeps labels and vias while the binding is absent, so a FEC that returns gets them
    // all back here. The loop bound of 110 lies above the largest label drawn, 106, so dropped
    // labels are deleted too.
    const FecInput& input = fecs[f];
    const auto& bindings = config->localLabelBindingTable();
    if (!input.present) {
      bindings->bindingDel(fec(f));
      return;
    }
    const auto binding = bindings->bindingIs(fec(f));
    for (uint32_t label = 0; label < 110; ++label)
      if (input.labels.contains(label))
        binding->mplsLsIs({label});
      else
        binding->mplsLsDel({label});
    const auto fecConfig = fecConfigMap->fecConfig(fec(f));
    for (int v = 0; v < kVias; ++v)
      if (input.vias.contains(v))
        fecConfig->viaAllIntfIs(via(v));
      else
        fecConfig->viaAllIntfDel(via(v));
  }

  // How the routes of the FEC look, whatever their label; empty when there are none.
  std::string expectedRoute(int f) const {
    if (!fecs[f].present || fecs[f].filtered) return "";
    std::string text;
    for (int v : fecs[f].vias) {
      const PeerInput& peer = peers[routerBehind[v]][f];
      if (disabled[v] || !routerBehind[v] || !peer.label || peer.filtered) continue;
      text += Testbed::text(' ', via(v).nextHop, ' ', via(v).intf, peer.label == 3 ? " pop " : " swap ", peer.label);
    }
    return text.empty() ? "" : fec(f).stringValue() + ":" + text;
  }

  void check() {
    std::map<uint32_t, std::set<std::string>> expected;
    std::set<std::string> tunnelEnds;
    bool contested = false;
    for (int f = 0; f < kFecs; ++f) {
      const std::string route = expectedRoute(f);
      if (route.empty()) continue;
      // A FEC with usable vias has a tunnel even if it has no label, so this comes before the loop
      // over labels.
      tunnelEnds.insert(fec(f).stringValue());
      for (const uint32_t label : fecs[f].labels) {
        if (label == Zonet::MplsLabel::implicitNull) continue;
        // Several FECs can claim one label, and which of them holds it depends on history. Any
        // claimant's route is accepted.
        expected[label].insert(route);
        contested = contested || expected[label].size() > 1;
      }
    }
    const auto found = routes();
    EXPECT_EQ(found.size(), expected.size());
    // For a label that should have no route, expected[label] creates an empty set and the match
    // fails. The sizes are compared before this can add entries.
    for (const auto& [label, route] : found) EXPECT_THAT(expected[label], testing::Contains(route)) << label;
    EXPECT_EQ(tunnelTable->entrys(), tunnelEnds.size());
    for (const auto& entry : tunnelTable->entry()) EXPECT_TRUE(tunnelEnds.contains(entry.tep.stringValue()));
    EXPECT_TRUE(backlog->empty());
    // Conflicts are reported once, and once more when all are over.
    EXPECT_EQ(log.take().size() % 2 == 1, contested);
  }

  Lumo::ReportedLines log;
  const Ptr<Mpls::RoutingInfo> routingInfo = Lumo::make<Mpls::RoutingInfo>();
  Ptr<Kiv::StateMachine> fecConfigSm;
  Ptr<Testbed::Observer> meddler = Kiv::machine<Testbed::Observer>();
};

// Whatever happened before, the routes and tunnels are those that the last inputs give.
TEST(LfibGenRandom, HistoryLeavesNoTrace) {
  Testbed::forEachSeed(300, [](std::mt19937& random) {
    RandomInputs inputs(random);
    inputs.start();
    for (int step = 0; step < 200; ++step) {
      Kiv::logPauses();
      switch (inputs.below(12)) {
        case 0:
          // A crash needs a 0 from both draws, a chance of 1 in 120 per step, or one or two
          // crashes in 200 steps.
          if (inputs.below(10)) break;
          inputs.crash();  // its LFIB is found by the next one
          inputs.change();
          // Drops the lines of the crashed generator, which may have left a conflict open, so that
          // the odd or even count in check() starts anew.
          inputs.log.take();
          inputs.start();
          break;
        case 1:
          inputs.scheduler->runFor(inputs.below(8));
          break;
        case 2:
        case 3:
          for (uint32_t i = inputs.below(6); i > 0; --i) inputs.scheduler->runNext();
          break;
        default:
          inputs.change();
      }
    }
    // Without this, the writes of the final run could change the inputs again.
    inputs.meddler = nullptr;
    // Far longer than the deletion delay, so no route is still waiting for its removal in check().
    inputs.scheduler->runFor(70);
    inputs.check();
  });
}

}  // namespace
}  // namespace MplsAgent
