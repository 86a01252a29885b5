/*
 * Tests a relation of int pairs, and the two-way relation built on it, against plain standard
 * containers. Small machines watch the tables and turn each notice into a record or an action, so
 * the tests cover both what the tables answer and what they tell their watchers. The last cases
 * change a table during a walk and let go of it inside its own notices.
 */
#include "platform/kiv/Relation.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "platform/kiv/Kiv.h"
#include "platform/kiv/TwoWayRelation.h"

namespace {
using Table = Kiv::Relation<int, int>;

// Keeps links and keys by the news alone.
struct Mirror final : Kiv::StateMachine {
  explicit Mirror(const Lumo::Ptr<Table>& table) {
    // A notice doesn't say whether the link came or went, so the handler asks the table, which
    // must already show the new state. Both insert().second and erase() give false when the set
    // already agrees, so a repeated or needless notice fails here.
    watch<Table::linkAttr>(table, [=, this](const Table::Link& link) {
      EXPECT_TRUE(table->linkHas(link.key, link.value) ? links.insert(link).second : links.erase(link));
    });
    watch<Table::keyAttr>(
        table, [=, this](int key) { EXPECT_TRUE(table->keyHas(key) ? keys.insert(key).second : keys.erase(key)); });
  }
  void handleInitialized() override {}
  std::set<Table::Link> links;
  std::set<int> keys;
};

TEST(Relation, AgreesWithASetOfPairs) {
  auto table = Lumo::make<Table>("table");
  auto mirror = Kiv::machine<Mirror>(table);
  std::set<Table::Link> model;
  // The fixed seed makes each run take the same steps.
  std::mt19937 random(3);
  for (int i = 0; i < 20'000; ++i) {
    // The second factor is 0 half the time, so value 0 is drawn far more often than any other.
    const int key = random() % 40, value = random() % 30 * (random() % 2);
    // Phases of 2,000 steps alternate: three of four steps add in a growing phase, one of eight in
    // a shrinking one. The last phase shrinks.
    const bool grows = i / 2'000 % 2 == 0;
    if (random() % 8 < (grows ? 6 : 1)) {
      table->linkIs(key, value);
      model.insert({key, value});
    } else {
      EXPECT_EQ(table->linkDel(key, value), model.erase({key, value}));
    }
    std::set<int> values, expected;
    // A value listed twice fails at the insert, which a comparison of the sets alone would hide.
    for (int v : table->values(key)) EXPECT_TRUE(values.insert(v).second);
    for (const auto& link : model)
      if (link.key == key) expected.insert(link.value);
    ASSERT_EQ(values, expected);
    ASSERT_EQ(table->values(key).size(), expected.size());
    ASSERT_EQ(table->keyHas(key), !expected.empty());
  }
  auto links = table->links();
  // Sorting makes the comparison with the ordered model independent of the order in which links()
  // lists them.
  std::sort(links.begin(), links.end());
  EXPECT_TRUE(std::equal(links.begin(), links.end(), model.begin(), model.end()));
  EXPECT_EQ(mirror->links, model);
  EXPECT_EQ(mirror->keys.size(), table->keys());
}

TEST(Relation, AWalkMeetsEachValueThatStays) {
  auto table = Lumo::make<Table>("table");
  for (int value = 0; value < 20; ++value) table->linkIs(1, value);
  std::set<int> met;
  // The first pass removes 0 to 18 and adds 50, while the walk is under way. Only 19 is there from
  // start to end, so only 19 must be met; whether 50 is met is left open.
  for (int value : table->values(1)) {
    met.insert(value);
    for (int other = 0; other < 19; ++other) table->linkDel(1, other);
    table->linkIs(1, 50);
  }
  EXPECT_TRUE(met.contains(19));
}

TEST(TwoWayRelation, AValueThatStaysInUseIsNeverGivenUp) {
  struct Requests final : Kiv::StateMachine {
    explicit Requests(const Lumo::Ptr<const Table>& users) {
      watch<Table::keyAttr>(users, [=, this](int hop) { news.push_back(users->keyHas(hop) ? hop : -hop); });
    }
    void handleInitialized() override {}
    std::vector<int> news;
  };
  Kiv::TwoWayRelation<int, int> hops("hops");
  const auto requests = Kiv::machine<Requests>(hops.reverse());
  // The repeated 2 makes no second notice, and neither does 200 when it joins in using 2. The
  // change to {3} then adds 3 before it drops 1, and 2 stays in use through 200 until keyDel(),
  // hence 1, 2, 3, -1, -2.
  hops.valuesAre(100, std::vector{1, 2, 2});
  hops.valuesAre(200, std::vector{2});
  hops.valuesAre(100, std::vector{3});
  EXPECT_EQ(hops.keys(2).size(), 1u);
  hops.keyDel(200);
  EXPECT_EQ(requests->news, (std::vector{1, 2, 3, -1, -2}));
  EXPECT_EQ(hops.forward()->links(), (std::vector<Table::Link>{{100, 3}}));
}

TEST(Relation, MayEndInAnyNotice) {
  struct Machine final : Kiv::StateMachine {
    // Takes the caller's pointer by reference, so that a handler can clear the very pointer
    // through which the test holds the table.
    explicit Machine(Lumo::Ptr<Table>& table) {
      watch<Table::keyAttr>(table, [&table](int) { table = nullptr; });
      watch<Table::linkAttr>(table, [&table](const Table::Link& link) {
        if (table && !table->linkHas(link.key, link.value)) table = nullptr;
      });
    }
    void handleInitialized() override {}
  };
  auto table = Lumo::make<Table>("table");
  auto machine = Kiv::machine<Machine>(table);
  table->linkIs(1, 2);
  EXPECT_FALSE(table);

  table = Lumo::make<Table>("table");
  // The link is made before the machine, which would otherwise clear the pointer at the new key's
  // notice and leave nothing for linkDel().
  table->linkIs(1, 2);
  machine = Kiv::machine<Machine>(table);
  EXPECT_TRUE(table->linkDel(1, 2));
  EXPECT_FALSE(table);
}

}  // namespace
