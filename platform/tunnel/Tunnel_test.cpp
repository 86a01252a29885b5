/*
 * Checks how tunnel ids are put together and taken apart, and that the mounter gives each
 * identifier a table of its own with the expected class.
 */
#include <gtest/gtest.h>

#include <set>

#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Text.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/TunnelTableMounter.h"
#include "testbed/Text.h"

namespace {
using namespace Tunnel::TunnelTable;

TEST(TunnelId, HoldsTypeAndIndex) {
  const TunnelId id = TunnelId::convertToTunnelValue(TunnelType::ldpTunnel_, 1);
  // Type 3 shifted up by 44 bits is 0x300000000000, and the index adds 1.
  EXPECT_EQ(id.value, 0x300000000001u);
  EXPECT_EQ(id.tunnelType(), TunnelType::ldpTunnel_);
  EXPECT_EQ(id.index(), 1u);
  // The largest algorithm fills bits 35 to 42, right below the IPv6 bit. So index() must cut at
  // bit 35 to give 7, and extractFlexAlgoId() must drop bit 43 and the type.
  const TunnelId flexAlgo =
      TunnelId::convertToFlexAlgoTunnelValue(TunnelType::flexAlgoTunnel_, 255, TunnelId::kIpv6 | 7);
  EXPECT_EQ(flexAlgo.index(), 7u);
  EXPECT_EQ(flexAlgo.extractFlexAlgoId(), 255u);
  EXPECT_TRUE(flexAlgo.isIpv6());
  EXPECT_THROW(TunnelId::convertToTunnelValue(TunnelType(32), 0), Kiv::RangeError);
  EXPECT_EQ(Testbed::text(id), "0x300000000001");
}

TEST(TunnelTableMounter, FindsEachTableByItsIdentifier) {
  const TunnelTableMounter mounter(Lumo::make<Kiv::EntityManager>("Memtab", "Mpls"));
  const std::pair<TunnelTableIdentifier, const char*> tables[] = {
      {TunnelTableIdentifier::ldp, "Tunnel::TunnelTable::LdpTunnelTable"},
      {TunnelTableIdentifier::isisSr, "Tunnel::TunnelTable::SrTunnelTableBase"},
      {TunnelTableIdentifier::ospfSr, "Tunnel::TunnelTable::SrTunnelTableBase"},
      {TunnelTableIdentifier::staticMpls, "Tunnel::TunnelTable::StaticTunnelTable"},
      {TunnelTableIdentifier::tiLfa, "Tunnel::TunnelTable::TiLfaTunnelTable"},
      {TunnelTableIdentifier::isisFlexAlgo, "Tunnel::TunnelTable::FlexAlgoTunnelTable"},
  };
  // `places` shows that no two identifiers share an entity, `types` that no two IGP tables share a
  // tunnel type.
  std::set<const Kiv::Entity*> places;
  std::set<TunnelType> types;
  for (const auto& [identifier, type] : tables) {
    const auto table = mounter.mountWriter(identifier);
    ASSERT_TRUE(table) << type;
    EXPECT_TRUE(Kiv::isOfType(*table, type)) << type;
    EXPECT_TRUE(places.insert(table.get()).second) << type;
    // Mounting again gives the same entity, not a second one.
    EXPECT_EQ(mounter.mountWriter(identifier), table);
    // The static and TI-LFA tables don't derive from IgpTunnelTable and have no table type to
    // compare.
    if (const auto igp = Lumo::cast<IgpTunnelTable>(table)) {
      EXPECT_TRUE(types.insert(igp->tableType()).second) << type;
    }
  }
}

}  // namespace
