#include <gtest/gtest.h>

#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Text.h"
#include "platform/tunnel/LdpTunnelTable.h"
#include "platform/tunnel/TunnelTableMounter.h"

namespace {
using namespace Tunnel::TunnelTable;

TEST(TunnelId, HoldsTypeAndIndex) {
  const TunnelId id = TunnelId::convertToTunnelValue(TunnelType::ldpTunnel_, 1);
  EXPECT_EQ(id.value, 0x300000000001u);
  EXPECT_EQ(id.tunnelType(), TunnelType::ldpTunnel_);
  EXPECT_EQ(id.index(), 1u);
  EXPECT_THROW(TunnelId::convertToTunnelValue(TunnelType(32), 0), Kiv::RangeError);
  std::ostringstream text;
  text << id;
  EXPECT_EQ(text.str(), "0x300000000001");
}

TEST(TunnelTableMounter, FindsEachTableByItsIdentifier) {
  const TunnelTableMounter mounter(Lumo::make<Kiv::EntityManager>("memtab", "Mpls"));
  const auto ldp = mounter.mountWriter(TunnelTableIdentifier::ldp);
  EXPECT_TRUE(Lumo::cast<LdpTunnelTable>(ldp));
  EXPECT_TRUE(Lumo::cast<StaticTunnelTable>(mounter.mountWriter(TunnelTableIdentifier::staticMpls)));
  EXPECT_TRUE(Lumo::cast<TiLfaTunnelTable>(mounter.mountWriter(TunnelTableIdentifier::tiLfa)));
  EXPECT_EQ(mounter.mountWriter(TunnelTableIdentifier::ldp), ldp);
}

}  // namespace
