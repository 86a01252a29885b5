/*
 * Pins down the value types for prefixes, interfaces and labels: how they read and write text, how
 * they order, which values count as empty and which input is refused. Many checks are round trips,
 * where text or a number goes in and must come out unchanged. The tests share no fixture, so each
 * can be read and changed alone.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "platform/kiv/value/Errors.h"
#include "platform/zonet/IntfId.h"
#include "platform/zonet/IpGenPrefix.h"
#include "platform/zonet/MplsLabelStack.h"

namespace Zonet {
namespace {

TEST(IpGenPrefix, ReadsAndWritesText) {
  // The empty text is valid input and gives the empty prefix. 2001:db8::1/64 keeps the bits beyond
  // its length, so reading must not mask them.
  for (const char* text : {"", "10.0.0.0/8", "0.0.0.0/0", "10.0.0.1/32", "::/0", "2001:db8::1/64"}) {
    EXPECT_EQ(IpGenPrefix(std::string_view(text)).stringValue(), text);
  }
  EXPECT_EQ(IpGenPrefix("10.0.0.1").stringValue(), "10.0.0.1/32");
  EXPECT_EQ(IpGenPrefix("2001:db8::1").stringValue(), "2001:db8::1/128");
  for (const char* text : {"10.0.0", "10.0.0.0/33", "10.0.0.0/", "10.0.0.0/8 ", "::/129", "/8", "x", "10.0.0.0/-1"}) {
    EXPECT_THROW(IpGenPrefix{std::string_view(text)}, Kiv::RangeError) << text;
  }
}

TEST(IpGenPrefix, OrderAndEmptiness) {
  const char* ascending[] = {"",           "0.0.0.0/0",   "0.0.0.0/8", "9.255.0.0/16",
                             "10.0.0.0/8", "200.0.0.0/8", "::/0",      "2001::/16"};
  for (int i = 1; i < 8; ++i) EXPECT_LT(IpGenPrefix(ascending[i - 1]), IpGenPrefix(ascending[i])) << ascending[i];
  // The right side compares pointers, which is enough because both loops walk the same array.
  for (const char* one : ascending)
    for (const char* other : ascending) EXPECT_EQ(IpGenPrefix(one) == IpGenPrefix(other), one == other) << one;
  EXPECT_NE(IpGenAddr("2001::1"), IpGenAddr("2001::2"));
  // Address and length are both zero here, yet this is a real prefix, so zero bits must not be
  // taken for emptiness.
  EXPECT_TRUE(IpGenPrefix("0.0.0.0/0"));
  EXPECT_FALSE(IpGenPrefix());
  EXPECT_TRUE(IpGenPrefix("10.0.0.1/32").isHost());
  EXPECT_FALSE(IpGenPrefix("10.0.0.1/31").isHost());
  EXPECT_FALSE(IpGenPrefix().isHost());
}

TEST(IntfId, NamesAreKeptOnce) {
  IntfId ten("Ethernet10");  // before Ethernet1, so that the order cannot come from the numbers
  IntfId one("Ethernet1");
  // The name is put together at run time, so equality cannot come from sharing one literal.
  EXPECT_EQ(one, IntfId(std::string("Ethernet") + "1"));
  EXPECT_LT(one, ten);
  EXPECT_EQ(ten.stringValue(), "Ethernet10");
  EXPECT_EQ(ten.shortName(), "Et10");
  EXPECT_EQ(IntfId(""), IntfId());
  EXPECT_FALSE(IntfId());
  EXPECT_TRUE(IntfId("Null0"));
}

TEST(IntfId, Kinds) {
  EXPECT_TRUE(MgmtIntfId::isMgmtIntfId(IntfId("Management1")));
  EXPECT_TRUE(InternalIntfId::isInternalIntfId(IntfId("Internal7/1")));
  EXPECT_FALSE(DynamicTunnelIntfId::isDynamicTunnelIntfId(IntfId("Ethernet1")));
  constexpr uint64_t largest = (uint64_t{1} << 49) - 1;
  // Zero is not tried, because tunnelId() returns it for an interface that is no dynamic tunnel.
  for (uint64_t id : {uint64_t{1}, largest}) {
    IntfId intf = DynamicTunnelIntfId::tunnelIdToIntfId(id);
    EXPECT_TRUE(DynamicTunnelIntfId::isDynamicTunnelIntfId(intf));
    EXPECT_EQ(DynamicTunnelIntfId::tunnelId(intf), id);
  }
  EXPECT_EQ(DynamicTunnelIntfId::tunnelId(IntfId("Ethernet1")), 0u);
}

TEST(IntfId, NumberedOnesGoThroughTheirNamesAndComeLast) {
  // The shift binds tighter than the "or": 26 lands in the top byte and 81 in the lowest. The
  // group has number 0 and must still count as an interface.
  const IntfId adjacency(IntfId::Kind::fecId, uint64_t{26} << 56 | 81), group = FecIdIntfId::nexthopGroupIdToIntfId(0);
  const IntfId tunnel = DynamicTunnelIntfId::tunnelIdToIntfId(9);
  for (const IntfId intf : {adjacency, group, tunnel}) {
    EXPECT_TRUE(intf);
    EXPECT_EQ(IntfId(intf.stringValue()), intf);
    EXPECT_EQ(FecIdIntfId::isFecIdIntfId(intf), intf != tunnel);
    EXPECT_LT(IntfId("Vlan1"), intf);
  }
  EXPECT_EQ(adjacency.numberOf(IntfId::Kind::fecId), uint64_t{26} << 56 | 81);
  // Tunnel 9 comes before 10 by number; as text it would come after.
  EXPECT_LT(tunnel, IntfId("DynamicTunnel10"));
  // These must stay plain names: read as a number, Fec07 would lose its zero.
  for (const char* name : {"Fec", "Fec07", "Fec7/1"}) EXPECT_EQ(IntfId(name).stringValue(), name);
}

TEST(MplsLabel, Range) {
  EXPECT_FALSE(MplsLabel());
  EXPECT_TRUE(MplsLabel(0));
  EXPECT_EQ(MplsLabel(), MplsLabel::null);
  EXPECT_EQ(MplsLabel(MplsLabel::luWithdraw).value(), 0x800000u);
  // EXPECT_THROW would not show the message, so the exception is caught by hand; FAIL() covers the
  // case that nothing is thrown.
  try {
    MplsLabel{0x800001};
    FAIL();
  } catch (const Kiv::RangeError& error) {
    EXPECT_STREQ(error.what(),
                 "Zonet::MplsLabel::value < Zonet::MplsLabel::min or > Zonet::MplsLabel::max not allowed");
  }
}

TEST(MplsLabelStack, TopIsLast) {
  DynamicMplsLabelStack stack{100, 200, 300};
  EXPECT_EQ(stack.top(), 300u);
  stack.topIs(3);
  EXPECT_EQ(stack, (DynamicMplsLabelStack{100, 200, 3}));
  EXPECT_EQ(DynamicMplsLabelStack().top(), MplsLabel());
}

}  // namespace
}  // namespace Zonet
