/*
 * Runs both relation machines against random LFIB changes and compares their outputs with
 * relations built directly from the final LFIB. Meddler changes the LFIB from within the machines'
 * own updates, so they also have to cope with an LFIB that moves while they work.
 */
#include "MplsAgent/split/ViaSetKeyRouteKeySm.h"

#include <algorithm>
#include <set>

#include "MplsAgent/split/ViaSetKeyViaKeySm.h"
#include "platform/kiv/Kiv.h"
#include "testbed/RandomLfib.h"
#include "testbed/Seeds.h"

namespace MplsAgent {
namespace {

using Mpls::LfibStatus;
using Routes = LfibViaSetKeyRouteKeyInfoColl;
using Vias = LfibViaSetKeyViaKeyInfoColl;

// Changes the LFIB now and then when one of its relations has changed.
struct Meddler final : Kiv::StateMachine {
  // Calls change() inside the notification, while the machine that set or removed the link is
  // still in its loop.
  Meddler(const Ptr<Routes>& routes, const Ptr<Vias>& vias, std::function<void()> change) {
    watch<Routes::linkAttr>(routes, [=](const auto&) { change(); });
    watch<Vias::linkAttr>(vias, [=](const auto&) { change(); });
  }
  void handleInitialized() override {}
};

auto sorted(const auto& relation) {
  auto links = relation->links();
  std::sort(links.begin(), links.end());
  return links;
}

TEST(LfibRelations, FollowTheLfibWhateverHappens) {
  Testbed::forEachSeed(300, [](std::mt19937& random) {
    auto lfib = Lumo::make<LfibStatus>();
    auto routes = Lumo::make<Routes>("lvskrkic");
    auto vias = Lumo::make<Vias>("lvskvkic");
    int depth = 0;
    auto meddler = Kiv::machine<Meddler>(routes, vias, [&] {
      // About one notification in three leads to a change. Such a change can cause further
      // notifications, so the depth limit of 3 ends the recursion.
      if (depth == 3 || random() % 3) return;
      ++depth;
      Testbed::changeLfib(*lfib, random);
      --depth;
    });
    auto routeSm = Kiv::machine<ViaSetKeyRouteKeySm>(lfib, routes);
    auto viaSm = Kiv::machine<ViaSetKeyViaKeySm>(lfib, vias);
    for (int step = 0; step < 150; ++step) {
      Testbed::changeLfib(*lfib, random);
      if (step % 50) continue;
      // Happens at steps 0, 50 and 100. The outputs outlive the machines and miss five changes, so
      // the new machines start with stale links to remove and new ones to add.
      routeSm = nullptr;
      viaSm = nullptr;
      for (int missed = 0; missed < 5; ++missed) Testbed::changeLfib(*lfib, random);
      routeSm = Kiv::machine<ViaSetKeyRouteKeySm>(lfib, routes);
      viaSm = Kiv::machine<ViaSetKeyViaKeySm>(lfib, vias);
    }
    std::set<Routes::Link> routeLinks;
    for (const auto& route : lfib->lfibRoute()) routeLinks.insert({route.viaSetKey, route.routeKey});
    std::set<Vias::Link> viaLinks;
    for (const auto& viaSet : lfib->viaSet()) {
      for (const auto& via : viaSet.viaKey()) viaLinks.insert({viaSet.key(), via});
      for (const auto& via : viaSet.backupViaKey())
        if (via) viaLinks.insert({viaSet.key(), via});
    }
    // The sets hold each expected link once, and sorted() drops nothing, so a link listed twice
    // would fail too.
    EXPECT_EQ(sorted(routes), std::vector(routeLinks.begin(), routeLinks.end()));
    EXPECT_EQ(sorted(vias), std::vector(viaLinks.begin(), viaLinks.end()));
  });
}

}  // namespace
}  // namespace MplsAgent
