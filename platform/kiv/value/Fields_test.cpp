/*
 * Checks what values get from their list of fields, how evenly their hashes fill a table, and how
 * the small containers keep their elements. The hash tests run with a secret that differs between
 * processes, so they count filled slots or compare hashes and never expect a fixed one.
 */
#include "platform/kiv/value/Fields.h"

#include <gtest/gtest.h>

#include <unordered_set>

#include "platform/fib/FibVia.h"
#include "platform/kiv/value/SmallArray.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/kiv/value/Text.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/RouteKey.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/mpls/types/Via.h"

namespace {

TEST(Fields, EveryFieldCounts) {
  const Mpls::FibVia base{.nextHop = Zonet::IpGenAddr("10.0.1.2")};
  // Each entry changes one field of the base to something that sorts after it, so a field left out
  // of equality, order or hash fails its own entry.
  const Mpls::FibVia others[] = {
      {.nextHop = Zonet::IpGenAddr("10.0.1.3")},
      {.nextHop = base.nextHop, .intf = Zonet::IntfId("Ethernet1")},
      {.nextHop = base.nextHop, .weight = 2},
      {.nextHop = base.nextHop, .flag = 1},
  };
  for (const auto& other : others) {
    EXPECT_NE(base, other);
    EXPECT_LT(base, other);
    EXPECT_NE(std::hash<Mpls::FibVia>()(base), std::hash<Mpls::FibVia>()(other));
  }
  EXPECT_TRUE(base);
  EXPECT_FALSE(Mpls::FibVia());
}

// Tables take the low bits of a hash as they are. Keys come in runs, so fill as many slots as there are keys and see
// that not many more stay empty than chance leaves (37%). Where neighbours get neighbouring slots, chance has fewer
// tries.
template <class T, class Make>
void expectSpread(const char* what, Make make) {
  // A power of two, so the remainder below keeps just the low 16 bits of the hash.
  constexpr uint32_t count = 1 << 16;
  std::vector<bool> slots(count);
  for (uint32_t i = 0; i < count; ++i) slots[std::hash<T>()(make(i)) % count] = true;
  // Random slots would fill about 63% of 65536, some 41400; the test asks for at least 38011.
  EXPECT_GT(std::count(slots.begin(), slots.end(), true), count * 0.58) << what;
}

// A death test of this style runs the program anew.
TEST(FieldsDeathTest, EachProcessHashesByItsOwnSecret) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const std::string hash = std::to_string(Mpls::FwdEqvClass("10.0.0.1/32").hash());
  // The child runs this test from the top. The last argument, 0, keeps it from overwriting the
  // parent's hash, which it inherits, with its own.
  setenv("HASH_OF_PARENT", hash.c_str(), 0);
  // This process chose its secret before main(), so only the child is affected: a fixed seed would
  // give both the same hash.
  unsetenv("HASH_SEED");
  // Exit code 0 means that the hashes differ.
  EXPECT_EXIT(std::_Exit(hash == getenv("HASH_OF_PARENT")), testing::ExitedWithCode(0), "");
}

TEST(Fields, LowBitsOfHashesAreGood) {
  using Zonet::IpGenAddr, Zonet::AddressFamily;
  auto v4 = [](uint32_t n) {
    return IpGenAddr(AddressFamily::ipv4, {10, uint8_t(n >> 16), uint8_t(n >> 8), uint8_t(n)});
  };
  expectSpread<Mpls::FwdEqvClass>("host prefixes", [&](uint32_t i) { return Zonet::IpGenPrefix(v4(i)); });
  expectSpread<Mpls::FwdEqvClass>("/24", [&](uint32_t i) { return Zonet::IpGenPrefix(v4(i << 8), 24); });
  // Both bytes that vary lie within the first 64 bits, so the prefix length leaves them distinct.
  expectSpread<Mpls::FwdEqvClass>("IPv6", [&](uint32_t i) {
    return Zonet::IpGenPrefix(IpGenAddr(AddressFamily::ipv6, {0x20, 1, uint8_t(i), 0, 0, 0, 0, uint8_t(i >> 8)}), 64);
  });
  expectSpread<CommonLibMemtab::PeerLbtLabelKey>(
      "labels of one FEC", [](uint32_t i) { return CommonLibMemtab::PeerLbtLabelKey{.stack = {i}}; });
  // Prefix and label change by the same step in opposite directions, so a hash that merely added
  // the fields would give one value for all.
  expectSpread<CommonLibMemtab::PeerLbtLabelKey>("labels that fall as their FECs rise", [&](uint32_t i) {
    return CommonLibMemtab::PeerLbtLabelKey{.fec = Zonet::IpGenPrefix(v4(i)), .stack = {0xfffff - i}};
  });
  expectSpread<CommonLibMemtab::RouterIdFecKey>("FECs of routers", [&](uint32_t i) {
    return CommonLibMemtab::RouterIdFecKey{{.af = AddressFamily::ipv4, .rtrIdValue = v4(i % 256).bytes()},
                                           Zonet::IpGenPrefix(v4(i / 256))};
  });
  expectSpread<Mpls::RouteKey>("labels", [](uint32_t i) { return Mpls::RouteKey::fromLabel(16 + i); });
  expectSpread<Mpls::RouterId>("routers", [&](uint32_t i) { return Mpls::RouterId{.rtrIdValue = v4(i).bytes()}; });
  expectSpread<Mpls::FibVia>("vias",
                             [&](uint32_t i) { return Mpls::FibVia{.nextHop = v4(i % 256), .weight = i / 256}; });
  expectSpread<Zonet::DynamicMplsLabelStack>("stacks", [](uint32_t i) {
    return Zonet::DynamicMplsLabelStack{16 + i % 256, 16 + i / 256};
  });
}

// Elements that own memory, so that the sanitizers see one lost or freed twice.
TEST(SmallArray, KeepsItsElements) {
  using Texts = Kiv::SmallArray<std::string, 2>;
  // Forty characters are too long for the usual in-place buffer of a string, and a letter for each
  // index shows elements that got mixed up.
  auto text = [](uint32_t i) { return std::string(40, static_cast<char>('a' + i)); };
  // Sizes 0 to 2 fit into the object, 3 to 5 need the heap, so each operation below meets both
  // layouts.
  for (uint32_t size = 0; size < 6; ++size) {
    Texts texts;
    for (uint32_t i = 0; i < size; ++i) texts.push_back(text(i));
    Texts copy = texts;
    Texts moved = std::move(texts);
    EXPECT_TRUE(texts.empty());
    EXPECT_EQ(copy, moved);
    // Two empty texts are appended; with an equal beginning, the longer array is the greater.
    copy.resize(size + 2);
    EXPECT_GT(copy, moved);
    copy.resize(size / 2);
    ASSERT_EQ(copy.size(), size / 2);
    for (uint32_t i = 0; i < copy.size(); ++i) EXPECT_EQ(copy[i], text(i));
    copy = moved;
    moved = Texts{"x"};
    EXPECT_EQ(copy.size(), size);
    EXPECT_EQ(moved, Texts{"x"});
  }
}

TEST(SmallSet, HoldsEachValueOnceInOrder) {
  using Numbers = Kiv::SmallSet<int, 2>;
  // The third distinct value exceeds the inline room of 2, so the set also moves to the heap here.
  Numbers numbers{5, 1, 3, 1};
  EXPECT_EQ(numbers, (Numbers{1, 3, 5}));
  EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end()));
  // One before, one between and one after the values; for 6 the search ends at end(), which must
  // not be read.
  for (const int absent : {0, 2, 6}) numbers.erase(absent);
  EXPECT_EQ(numbers.size(), 3u);
  numbers.erase(3);
  EXPECT_EQ(numbers, (Numbers{1, 5}));
  EXPECT_FALSE(numbers.contains(3));
  numbers.erase(5);
  numbers.erase(1);
  EXPECT_TRUE(numbers.empty());
}

}  // namespace
