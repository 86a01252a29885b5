/*
 * Checks the two sets of vias in FecConfig and the notices about the routers behind them. The
 * first test watches downstreamLsr through a FecConfigMap while vias change routers; the second
 * needs no watcher and compares the sets directly.
 */
#include "MplsAgent/state/FecConfig.h"

#include <gtest/gtest.h>

#include "MplsAgent/state/FecConfigMap.h"
#include "platform/kiv/Kiv.h"
#include "platform/kiv/value/Text.h"

namespace MplsAgent {
namespace {

const Mpls::FwdEqvClass kFec(Zonet::IpGenPrefix("10.0.0.1/32"));
const Mpls::RouterId kOne{.lblSpaceValue = 1}, kTwo{.lblSpaceValue = 2};
Mpls::FibVia via(std::string_view address) { return {.nextHop = Zonet::IpGenAddr(address)}; }

TEST(FecConfig, TellsOfARouterWhenItsFirstViaComesAndItsLastGoes) {
  struct Machine final : Kiv::StateMachine {
    explicit Machine(const Lumo::Ptr<FecConfigMap>& map) {
      watch<FecConfigMap::fecConfigAttr, FecConfig::downstreamLsrAttr>(map, [=, this](auto& fec, auto& router) {
        // Asks for the state during the notice: the router's number is positive if it is in
        // downstreamLsr by then, negative if it has left.
        heard.push_back(router.lblSpaceValue * (map->fecConfig(fec)->downstreamLsrHas(router) ? 1 : -1));
      });
    }
    void handleInitialized() override {}
    std::vector<int> heard;
  };
  auto map = Lumo::make<FecConfigMap>();
  auto machine = Kiv::machine<Machine>(map);
  auto fec = map->fecConfigIs(kFec);
  // Empties the record, so each call covers only the notices since the last one.
  auto expect = [&](std::vector<int> heard) { EXPECT_EQ(std::exchange(machine->heard, {}), heard); };
  const auto a = via("10.0.1.1"), b = via("10.0.1.2");
  fec->viaIs(a, {});
  fec->viaIs(a, kOne);
  fec->viaIs(b, kOne);
  EXPECT_EQ(fec->downstreamLsr(), FecConfig::Routers{kOne});
  expect({1});
  // Via b still leads to the first router, so only the arrival of the second is heard.
  fec->viaIs(a, kTwo);
  expect({2});
  fec->viaIs(b, kTwo);
  expect({-1});
  EXPECT_EQ(fec->viaRouterIdMapping(b), kTwo);
  EXPECT_TRUE(fec->viaDel(b));
  EXPECT_FALSE(fec->viaDel(b));
  // The second router has only this via left, so one write brings both notices, the arrival first.
  fec->viaIs(a, kOne);
  expect({1, -2});
  fec->viaDel(a);
  expect({-1});
}

TEST(FecConfig, KeepsTheUsableViasApartFromThoseOfTheRoute) {
  auto fec = Lumo::make<FecConfig>(kFec);
  const auto a = via("10.0.1.1"), b = via("10.0.1.2");
  fec->viaAllIntfIs(a);
  fec->viaAllIntfIs(b);
  fec->viaIs(b, kOne);
  EXPECT_EQ(fec->viaAllIntf(), (FecConfig::Vias{a, b}));
  EXPECT_EQ(fec->via(), FecConfig::Vias{b});
  // Via b is still usable, so its Hop outlives the route's vias.
  fec->viaAllIntfDelAll();
  EXPECT_FALSE(fec->viaAllIntfHas(b));
  EXPECT_EQ(fec->via(), FecConfig::Vias{b});
  EXPECT_TRUE(fec->viaDel(b));
  EXPECT_TRUE(fec->via().empty());
}

}  // namespace
}  // namespace MplsAgent
