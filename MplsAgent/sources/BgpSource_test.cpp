#include <gtest/gtest.h>

#include "MplsAgent/sources/BgpLuIntfIpToRouterIdSm.h"
#include "MplsAgent/sources/LfibL3ViaSetInfoSm.h"
#include "platform/kiv/value/Text.h"

namespace MplsAgent {
namespace {

using Zonet::IpGenAddr;

TEST(LfibL3ViaSetInfoSm, AFecStaysAsItIsWhileItsViaSetIsMissingOrUnsound) {
  const auto scheduler = Lumo::make<Zok::TaskScheduler>();
  const auto prefixes = Lumo::make<Mpls::PrefixViaSetIndexInfo>();
  const auto viaSets = Lumo::make<Mpls::L3ViaSetInfo>();
  const auto map = Lumo::make<FecConfigMap>();
  const Zonet::IpGenPrefix prefix("10.0.0.1/32");
  const Mpls::FibVia first{IpGenAddr("10.0.1.1"), Zonet::IntfId("Ethernet1")};
  const Mpls::FibVia second{IpGenAddr("10.0.1.2"), Zonet::IntfId("Ethernet2")};
  const auto fecConfig = map->fecConfigIs(prefix);
  const auto viasOn = [&](Mpls::ViaSetIndex index) {
    prefixes->prefixViaSetIndexIs({prefix, index});
    scheduler->runUntilIdle();
    return fecConfig->viaAllIntf();
  };
  viaSets->viaSetIs({0, 0, true, {second}});
  viaSets->viaSetIs({1, 0, false, {first}});
  viaSets->viaSetIs({2, 2, false, {second}});  // its own backup
  viaSets->viaSetIs({3, 2, false, {second}});
  viaSets->viaSetIs({4, 9, false, {second}});
  const auto machine = Kiv::machine<LfibL3ViaSetInfoSm>(prefixes, viaSets, map, scheduler);

  for (const Mpls::ViaSetIndex index : {1, 0, 2, 3, 8, 4}) EXPECT_EQ(viasOn(index), FecConfig::Vias{first}) << index;
  EXPECT_FALSE(fecConfig->backupPopAndLookupRoute());

  viaSets->viaSetIs({9, 0, true, {first}});
  EXPECT_EQ(viasOn(4), FecConfig::Vias{second});
  EXPECT_TRUE(fecConfig->backupPopAndLookupRoute());
}

TEST(BgpLuIntfIpToRouterIdSm, AnAddressIsMappedWhileAnyOfItsPeersHasATable) {
  const auto peers = Lumo::make<Mpls::LabelBindingTableColl>();
  const auto map = Lumo::make<Mpls::IntfIpToRouterIdMappingTable>();
  const IpGenAddr address("10.0.1.1"), stale("10.0.1.2");
  const Mpls::RouterId one = Mpls::RouterId::fromAddress(address);
  Mpls::RouterId other = one;
  other.lblSpaceValue = 1;
  map->intfIpToIdIs(stale, Mpls::RouterId::fromAddress(stale));
  peers->bindingTableIs(one);
  peers->bindingTableIs({.lblSpaceValue = 7});  // has no address
  const auto machine = Kiv::machine<BgpLuIntfIpToRouterIdSm>(peers, map);
  EXPECT_EQ(map->intfIpToIds(), 1u);
  peers->bindingTableIs(other);
  EXPECT_EQ(map->intfIpToId(address), one);
  peers->bindingTableDel(one);
  EXPECT_EQ(map->intfIpToId(address), other);
  peers->bindingTableDel(other);
  EXPECT_EQ(map->intfIpToIds(), 0u);
}

}  // namespace
}  // namespace MplsAgent
