/*
 * Tests the label bindings learnt for a prefix and the table that finds a router from a via. The
 * FecLabelSet tests push a set through its different forms of storage and check which changes
 * reach a watch three levels up. The mapping test adds entries one by one and checks after each
 * which of them wins.
 */
#include <gmock/gmock.h>

#include <set>

#include "platform/kiv/Kiv.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "testbed/Text.h"

namespace Mpls {
namespace {

using testing::ElementsAre;
using Stack = MplsDynamicLabelStack;

const FwdEqvClass kFec(Zonet::IpGenPrefix("10.0.0.1/32"));

// Comparing the two sizes exposes a duplicate, which the std::set alone would hide.
std::set<Stack> stacks(const FecLabelSet& binding) {
  auto result = Testbed::setOf<Stack>(binding.mplsLs());
  EXPECT_EQ(result.size(), binding.mplsLss());
  return result;
}

// A set moves between its two homes when it grows and shrinks.
TEST(FecLabelSet, HoldsAnySetOfStacks) {
  auto binding = Lumo::make<FecLabelSet>(kFec);
  const Stack one{100}, other{200}, deep{300, 400}, none{Zonet::MplsLabel::null},
      withdraw{Zonet::MplsLabel::luWithdraw};
  EXPECT_EQ(binding->mplsLss(), 0u);
  EXPECT_FALSE(binding->mplsLsHas(one));
  // The first stack fits in the object as a single label; the second one forces the set into the
  // shared map. The repeated one must add nothing.
  for (const Stack& stack : {one, other, deep, none, one, withdraw}) binding->mplsLsIs(stack);
  EXPECT_EQ(stacks(*binding), (std::set{one, other, deep, none, withdraw}));
  EXPECT_TRUE(binding->mplsLsDel(one));
  EXPECT_FALSE(binding->mplsLsDel(one));
  // Leaves one stack of one label, so the set returns from the map to the object.
  for (const Stack& stack : {other, deep, none}) binding->mplsLsDel(stack);
  EXPECT_EQ(stacks(*binding), std::set{withdraw});
  EXPECT_FALSE(binding->mplsLsHas(one));
  binding->mplsLsDelAll();
  // A set of one stack also needs the map when that stack has two labels.
  binding->mplsLsIs(deep);
  EXPECT_EQ(stacks(*binding), std::set{deep});
  binding->mplsLsDelAll();
  EXPECT_EQ(binding->mplsLss(), 0u);

  binding->mplsLsIs(deep);
  // The old binding has to go before the new one is made, or the two couldn't share an address.
  // The map is keyed by address, so stacks left behind would turn up in the new binding.
  binding = nullptr;
  binding = Lumo::make<FecLabelSet>(kFec);  // likely where the former one was
  EXPECT_EQ(binding->mplsLss(), 0u);
}

TEST(FecLabelSet, TellsTheWatchersOfAllPeersOfEachRealChange) {
  struct Machine final : Kiv::StateMachine {
    explicit Machine(const Lumo::Ptr<LabelBindingTableColl>& peers) {
      using Peers = LabelBindingTableColl;
      using Table = LabelBindingTable;
      // The callback gets one key for each level: the peer's router, the FEC and the stack.
      // Additions and removals look alike to it, so both are recorded as the top label.
      watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::mplsLsAttr>(
          peers, [this](const RouterId& router, const FwdEqvClass& fec, const Stack& stack) {
            EXPECT_EQ(router.lblSpaceValue, 7);
            EXPECT_EQ(fec, kFec);
            heard.push_back(stack.top().value());
          });
      // A plain value has no key, so the last argument points to the value that was replaced;
      // false is recorded as 0.
      watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::useEntropyLabelAttr>(
          peers, [this](auto&, auto&, const bool* before) { heard.push_back(*before); });
      watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::fecLabelSetFlagsAttr>(
          peers, [this](auto&, auto&, const FecLabelSetFlags* before) { heard.push_back(before->fecSrcProtoLdp); });
    }
    void handleInitialized() override {}
    std::vector<uint32_t> heard;
  };
  auto peers = Lumo::make<LabelBindingTableColl>();
  auto machine = Kiv::machine<Machine>(peers);
  // The binding is made after the machine, so the watches have to reach entities that appear
  // later.
  auto binding = peers->bindingTableIs({.lblSpaceValue = 7})->bindingIs(kFec);
  // The second round writes equal values and must not be heard.
  for (int twice = 0; twice < 2; ++twice) {
    binding->mplsLsIs({100});
    binding->useEntropyLabelIs(true);
    binding->fecLabelSetFlagsIs({.fecSrcProtoLdp = true});
  }
  EXPECT_TRUE(binding->useEntropyLabel());
  EXPECT_TRUE(binding->fecLabelSetFlags().fecSrcProtoLdp);
  binding->mplsLsDelAll();
  // The added label 100, the two former values false, then 100 again for its removal.
  EXPECT_THAT(machine->heard, ElementsAre(100, 0, 0, 100));
}

TEST(IntfIpToRouterIdMappingTable, PrefersWhatIsKnownOfTheInterface) {
  auto table = Lumo::make<IntfIpToRouterIdMappingTable>();
  const Zonet::IpGenAddr address("10.0.1.2");
  const FibVia via{.nextHop = address, .intf = Zonet::IntfId("Ethernet1"), .weight = 3, .flag = 1};
  EXPECT_FALSE(table->routerIdFromVia(via));
  table->intfIpToIdIs(address, {.lblSpaceValue = 1});
  EXPECT_EQ(table->routerIdFromVia(via).lblSpaceValue, 1);
  // This entry has neither the weight nor the flag of via, yet it is found: only next hop and
  // interface count. It now wins over the entry for the address alone.
  table->fibViaToIdIs({.nextHop = address, .intf = via.intf}, {.lblSpaceValue = 2});
  EXPECT_EQ(table->routerIdFromVia(via).lblSpaceValue, 2);
  // Without an interface the Ethernet1 entry doesn't apply, so the address decides.
  EXPECT_EQ(table->routerIdFromVia({.nextHop = address}).lblSpaceValue, 1);

  // A tunnel, on either side, stands for any interface.
  const Zonet::IntfId tunnel = Zonet::DynamicTunnelIntfId::tunnelIdToIntfId(9);
  // No entry names this tunnel, but it matches the Ethernet1 entry, which gives 2 and not the 1 of
  // the address.
  EXPECT_EQ(table->routerIdFromVia({.nextHop = address, .intf = tunnel}).lblSpaceValue, 2);
  table->fibViaToIdIs({.nextHop = address, .intf = tunnel}, {.lblSpaceValue = 3});
  // The tunnel entry even matches a via without an interface and beats the address entry, while an
  // exact interface, as in the next line, still comes first.
  EXPECT_EQ(table->routerIdFromVia({.nextHop = address}).lblSpaceValue, 3);
  EXPECT_EQ(table->routerIdFromVia(via).lblSpaceValue, 2);
  // The tunnel stands in for the interface only; the next hop must still match.
  EXPECT_FALSE(table->routerIdFromVia({.nextHop = Zonet::IpGenAddr("10.0.1.3"), .intf = tunnel}));
}

}  // namespace
}  // namespace Mpls
