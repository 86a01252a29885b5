/*
 * Checks how a via set orders its vias and backups, and that viaTable() and viaTables() agree on
 * where each type of via lies. The via set is tested by itself. The tables are tested on an
 * LfibStatus made by its type name, with an observer that collects the reported keys.
 */
#include "platform/mpls/lfib/LfibStatus.h"

#include <gmock/gmock.h>

#include "platform/kiv/Kiv.h"
#include "platform/kiv/TypeRegistry.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Observer.h"

namespace Mpls {
namespace {

using testing::ElementsAre;
using enum LfibViaType;

LfibViaKey via(uint32_t index, LfibViaType type = mpls) { return {LFib::Source::ldp, type, index}; }

TEST(LfibViaSet, KeepsBackupsApartFromVias) {
  LfibViaSet set({.id = 5, .source = LFib::Source::mldp, .viaSetType = LfibViaSetType::multicast});
  // The backup comes first here, so the vias added later must be inserted before it.
  set.backupViaKeyIs(0, via(9, reservedIpLookup));
  for (uint32_t i = 0; i < 4; ++i) set.viaKeyIs(i, via(i));
  set.viaKeyIs(1, via(7, ipLookup));
  set.backupViaKeyIs(1, via(8));
  EXPECT_THAT(set.viaKey(), ElementsAre(via(0), via(7, ipLookup), via(2), via(3)));
  EXPECT_THAT(set.backupViaKey(), ElementsAre(via(9, reservedIpLookup), via(8)));
  // Bits 1 and 3, for mpls and ipLookup: 2 + 8 = 0xa. The reservedIpLookup backup adds no bit.
  EXPECT_EQ(set.viaTypeBitField(), 0xau);
  // Type 99 is capped at bit 31, which adds 0x80000000.
  set.viaKeyIs(4, via(1, static_cast<LfibViaType>(99)));
  EXPECT_EQ(set.viaTypeBitField(), 0x8000000au);
  EXPECT_EQ(set.key(), (LfibViaSetKey{5, LFib::Source::mldp, LfibViaSetType::multicast}));

  LfibViaSet moved = set;
  EXPECT_EQ(moved, set);
  // Seven keys don't fit into the set itself, so this also shows that a copy has memory of its
  // own.
  moved.backupViaKeyIs(0, via(1));
  EXPECT_NE(moved, set);
}

TEST(LfibViaSet, HoldsAtMost599ViasWithoutGaps) {
  LfibViaSet set;
  EXPECT_THROW(set.viaKeyIs(1, via(1)), Kiv::RangeError);
  for (uint32_t i = 0; i < LfibViaSet::maxVias; ++i) set.viaKeyIs(i, via(i));
  // The valid indexes end at 598, so a full set refuses 599 although that is the present count.
  EXPECT_THROW(set.viaKeyIs(LfibViaSet::maxVias, via(1)), Kiv::RangeError);
  EXPECT_EQ(set.viaKeys(), 599u);
}

// Every type of via goes into one of the ten tables, whose watchers hear of it.
TEST(LfibStatus, FindsTheTableOfAVia) {
  auto lfib = Lumo::cast<LfibStatus>(Kiv::createEntity("Mpls::LfibStatus", ""));
  std::vector<LfibViaKey> added, heard;
  const auto observer = Kiv::machine<Testbed::Observer>();
  LfibStatus::viaTables(
      [&]<class Table>() { observer->watch<Table>(lfib, [&](const LfibViaKey& key) { heard.push_back(key); }); });
  for (uint32_t type = 1; type <= 15; ++type) {
    const LfibViaKey key = via(type, static_cast<LfibViaType>(type));
    added.push_back(key);
    EXPECT_TRUE(LfibStatus::viaTable(key.viaType, [&]<class Table>() {
      Table::is(*lfib, {.viaKey = key});
      EXPECT_TRUE(Table::find(*lfib, key));
    }));
  }
  // Equality also shows that no table reported a key twice.
  EXPECT_EQ(heard, added);
  EXPECT_TRUE(lfib->mplsViaHas(via(9, mpls9)));
  EXPECT_EQ(lfib->pwVias(), 4u);
  EXPECT_TRUE(lfib->ipLookupViaHas(via(11, reservedIpLookup)));
  // Neither type has a table, so the callback must not run.
  for (auto type : {none, static_cast<LfibViaType>(16)})
    EXPECT_FALSE(LfibStatus::viaTable(type, []<class>() { FAIL(); }));
}

}  // namespace
}  // namespace Mpls
