#include <gmock/gmock.h>

#include <random>

#include "MplsAgent/lfibgen/TestLfibGen.h"
#include "platform/kiv/system/Log.h"
#include "platform/lumo/Report.h"

namespace MplsAgent {
namespace {

using Zonet::MplsLabel;

constexpr int kFecs = 6, kVias = 3, kRouters = 3;

// Changes all that label routes are made from, at random, and knows what they must be in the end.
struct RandomInputs : TestLfibGen {
  explicit RandomInputs(uint32_t seed) : random(seed) {
    struct Meddler final : Kiv::StateMachine {
      explicit Meddler(RandomInputs* inputs) {
        const auto meddle = [inputs] {
          if (inputs->below(8) == 0) inputs->change();
        };
        watch<Mpls::LfibStatus::lfibRouteAttr>(inputs->lfib, [=](const Mpls::RouteKey&) { meddle(); });
        watch<Tunnel::TunnelTable::LdpTunnelTable::entryAttr>(inputs->tunnelTable, [=](auto&) { meddle(); });
      }
      void handleInitialized() override {}
    };
    scheduler->sliceIs(1 + below(5));
    meddler = Kiv::machine<Meddler>(this);
  }

  uint32_t below(uint32_t end) { return static_cast<uint32_t>(random() % end); }
  static Fec fec(int number) { return Fec("10.0.0." + std::to_string(number) + "/32"); }

  struct FecInput {
    bool present = false, filtered = false;
    FecConfig::LabelStacks labels;
    std::set<int> vias;
  };
  struct PeerInput {
    uint32_t label = 0;  // none
    bool filtered = false;
  };
  FecInput fecs[kFecs];
  PeerInput peers[kRouters + 1][kFecs];
  uint8_t routerBehind[kVias] = {1, 2, 3};  // 0: not known

  // One change of one input, with what FecConfigSm makes of it.
  void change() {
    const int f = below(kFecs);
    const auto r = static_cast<uint8_t>(1 + below(kRouters));
    PeerInput& peer = peers[r][f];
    switch (below(8)) {
      case 0:
        fecs[f].present = below(4);
        return updateFec(f);
      case 1:
      case 2:
        fecs[f].labels = {};
        for (uint32_t label : {3, 100, 101, 102, 103, 104, 105, 106})
          if (below(4) == 0) fecs[f].labels.push_back({label});
        return updateFec(f);
      case 3:
        if (const int v = below(kVias); !fecs[f].vias.erase(v)) fecs[f].vias.insert(v);
        return updateFec(f);
      case 4:
        routerBehind[below(kVias)] = static_cast<uint8_t>(below(3) ? 1 + below(kRouters) : 0);
        for (int i = 0; i < kFecs; ++i) updateFec(i);
        return;
      case 5:
        peer.filtered = below(4) == 0;
        config->peerLabelBindingTable()->bindingTableIs(router(r))->filteredFecIs(fec(f), peer.filtered);
        return;
      case 6:
        fecs[f].filtered = below(4) == 0;
        config->localLabelBindingTable()->filteredFecIs(fec(f), fecs[f].filtered);
        return;
      default:
        const uint32_t before = std::exchange(peer.label, below(3) ? 3 + below(3) : 0);
        if (peer.label)
          peerLabelIs(r, fec(f), {peer.label});
        else
          config->peerLabelBindingTable()->bindingTableIs(router(r))->bindingDel(fec(f));
        if (!before != !peer.label) updateFec(f);
    }
  }

  void updateFec(int f) {
    const FecInput& input = fecs[f];
    if (!input.present) {
      fecConfigMap->fecConfigDel(fec(f));
      return;
    }
    const auto fecConfig = fecConfigMap->fecConfigIs(fec(f));
    fecConfig->mplsLsIs(input.labels);
    bool available = false;
    for (int v = 0; v < kVias; ++v) {
      if (input.vias.contains(v))
        fecConfig->viaIs(via(v), routerBehind[v] ? router(routerBehind[v]) : Mpls::RouterId{});
      else
        fecConfig->viaDel(via(v));
      available = available || (input.vias.contains(v) && routerBehind[v] && peers[routerBehind[v]][f].label);
    }
    fecConfig->downstreamLsrMappingAvailIs(available);
    fecConfig->changeNumInc(1);
  }

  // How the routes of the FEC look, whatever their label; empty when there are none.
  std::string expectedRoute(int f) const {
    if (!fecs[f].present || fecs[f].filtered) return "";
    std::string text;
    for (int v : fecs[f].vias) {
      const PeerInput& peer = peers[routerBehind[v]][f];
      if (!routerBehind[v] || !peer.label || peer.filtered) continue;
      std::ostringstream out;
      out << " " << via(v).nextHop << " " << via(v).intf << (peer.label == 3 ? " pop " : " swap ") << peer.label;
      text += out.str();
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
      tunnelEnds.insert(fec(f).stringValue());
      for (const auto& stack : fecs[f].labels)
        if (stack.top() != MplsLabel::implicitNull) {
          auto& claimants = expected[stack.top().value()];
          claimants.insert(route);
          contested = contested || claimants.size() > 1;
        }
    }
    const auto found = routes();
    EXPECT_EQ(found.size(), expected.size());
    for (const auto& [label, route] : found) EXPECT_THAT(expected[label], testing::Contains(route)) << label;
    EXPECT_EQ(tunnelTable->entrys(), tunnelEnds.size());
    for (const auto& entry : tunnelTable->entry()) EXPECT_TRUE(tunnelEnds.contains(entry.tep.stringValue()));
    EXPECT_TRUE(grState->lfibGenSmBacklogEmpty());
    // Conflicts are reported once, and once more when all are over.
    EXPECT_EQ(log.take().size() % 2 == 1, contested);
  }

  std::mt19937 random;
  Lumo::ReportedLines log;
  Ptr<Kiv::StateMachine> meddler;
};

// Whatever happened before, the routes and tunnels are those that the last inputs give.
TEST(LfibGenRandom, HistoryLeavesNoTrace) {
  for (uint32_t seed = 0; seed < 1000 && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    RandomInputs inputs(seed);
    inputs.start();
    for (int step = 0; step < 200; ++step) {
      Kiv::logPauses();
      switch (inputs.below(12)) {
        case 0:
          if (inputs.below(10)) break;
          inputs.crash();  // its LFIB is found by the next one
          inputs.change();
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
    inputs.meddler = nullptr;
    inputs.scheduler->runFor(70);
    inputs.check();
  }
}

}  // namespace
}  // namespace MplsAgent
