/*
 * Exercises the members that KIV_TABLE generates, using a small table of prices keyed by item. One
 * test records what a watch hears; the other marks an entry as corrupt and compares reading,
 * counting and removal.
 */
#include "platform/memtab/Table.h"

#include <gtest/gtest.h>

#include "platform/kiv/Kiv.h"
#include "testbed/Observer.h"

namespace {

struct Price {
  int item = 0;
  int price = 0;
  const int& key() const { return item; }
  bool operator==(const Price&) const = default;
};
class Prices final : public Kiv::Entity {
  KIV_TABLE(Price, price)
};

TEST(Table, TellsEachRealChangeWithTheValueItReplaced) {
  auto prices = Lumo::make<Prices>();
  std::vector<std::pair<int, int>> heard;
  const auto observer = Kiv::machine<Testbed::Observer>();
  observer->watch<Prices::priceAttr>(prices, [&](int item, const Price* before) {
    heard.push_back({item, before ? before->price : -1});
  });

  prices->priceIs({1, 10});
  prices->priceIs({1, 10});
  prices->priceIs({1, 11});
  EXPECT_FALSE(prices->priceDel(2));
  EXPECT_TRUE(prices->priceDel(1));
  // The insertion has no former value, hence -1. The equal write and the removal of the absent
  // item 2 are silent; the write of 11 hands over 10, and the removal hands over 11.
  EXPECT_EQ(heard, (std::vector<std::pair<int, int>>{{1, -1}, {1, 10}, {1, 11}}));
}

TEST(Table, ACorruptEntryIsReportedAndReadAsAbsentUntilItIsGone) {
  auto prices = Lumo::make<Prices>();
  for (int i = 1; i <= 3; ++i) prices->priceIs({i, i});
  prices->priceControl().corruptIs(2);
  EXPECT_FALSE(prices->priceHas(2));
  EXPECT_FALSE(prices->priceFind(2));
  EXPECT_EQ(prices->price(2), Price{});
  int sum = 0;
  for (const Price& price : prices->price()) sum += price.item;
  EXPECT_EQ(sum, 4);
  // One each for priceHas(), priceFind(), price() and the walk, which skips item 2 and so sums 1 +
  // 3.
  EXPECT_EQ(prices->priceControl().corruptions(), 4u);
  // Removal doesn't check for corruption, so a bad entry can still be deleted.
  EXPECT_TRUE(prices->priceDel(2));
  EXPECT_EQ(prices->prices(), 2u);
}

}  // namespace
