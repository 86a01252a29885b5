#include <gtest/gtest.h>

#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Text.h"
#include "platform/tunnel/LdpTunnelTable.h"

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

}  // namespace
