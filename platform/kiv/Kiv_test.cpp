/*
 * Tests the collections against simple models, then the law of changes on a small tree of
 * entities, and last how machines are rerun, ended and replaced. Many machines here append what
 * they are told to a log, so that one comparison covers what was heard, in which order and how
 * often. Where the changes are random, the tests check rules that must hold whatever is drawn.
 */
#include "platform/kiv/Kiv.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <array>
#include <functional>
#include <map>
#include <random>
#include <string>

#include "testbed/Seeds.h"

namespace {
using Lumo::Ptr;

TEST(Collection, AgreesWithAMapThroughEverySizeAndBack) {
  struct Member {
    uint64_t k;
    std::string value;
    const uint64_t& key() const { return k; }
  };
  Kiv::Collection<Member> collection;
  std::map<uint64_t, std::string> model;
  std::mt19937 random(7);
  for (uint32_t range : {4u, 12u, 70u, 3000u, 9u, 200000u, 2u})
    for (uint32_t i = 0; i < std::min(range * 20, 200000u); ++i) {
      // Keys are multiples of 3: a range of 4 gives 0, 3, 6 and 9. Two steps in three look a key
      // up and insert it if it is missing, the third takes it out.
      const uint64_t key = random() % range * 3;
      if (random() % 3) {
        if (auto* member = collection.find(key))
          ASSERT_EQ(member->value, model.at(key));
        else
          collection.insert({key, model.emplace(key, std::to_string(i) + " long enough for the heap").first->second});
      } else {
        auto gone = collection.take(key);
        ASSERT_EQ(gone.has_value(), model.erase(key));
      }
      ASSERT_EQ(collection.size(), model.size());
    }
  // Erasing from the model as the walk goes shows that no member comes twice and none is unknown;
  // the model must then be empty, so none was missed.
  for (Kiv::Collection<Member>::Walk walk(collection); walk.valid(); walk.next()) ASSERT_EQ(model.erase(walk->k), 1u);
  EXPECT_TRUE(model.empty());
}

TEST(Collection, GivesMemoryBackWhenNearlyEmptyAndThenGrowsAsBefore) {
  // glibc serves large blocks by mmap and counts them in hblkhd, not in uordblks, so a big table
  // shows only in the sum.
  const auto bytes = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  const size_t none = bytes();
  Kiv::Map<uint32_t, uint64_t> map;
  const auto fill = [&] {
    for (uint32_t i = 0; i < 300'000; ++i) map.add({i, i});
  };
  fill();
  const size_t full = bytes();
  for (uint32_t i = 10'000; i < 300'000; ++i) map.take(i);
  EXPECT_EQ(bytes(), full) << "it may fill again soon";
  {
    // While this walk lives, the map may fall to 1,000 members without moving any. The block ends
    // the walk before the next removal.
    const Kiv::Map<uint32_t, uint64_t>::Walk walk(map);
    for (uint32_t i = 1'000; i < 10'000; ++i) map.take(i);
    EXPECT_EQ(bytes(), full) << "the walk would miss members that move";
  }
  // With no walk left, this one removal, down to 999 members, must bring the memory to a sixteenth
  // or less.
  map.take(999);
  EXPECT_LE(bytes() - none, (full - none) / 16);
  fill();
  for (uint32_t i = 0; i < 300'000; ++i) ASSERT_EQ(map.find(i)->value, i);
  EXPECT_EQ(map.size(), 300'000u);
}

TEST(Collection, WalksUnderWayVisitAllThatStaysOnceWhileMostMembersGo) {
  Testbed::forEachSeed(100, [](std::mt19937& random) {
    constexpr int kMembers = 3000;
    Kiv::Set<int> set;
    for (int i = 0; i < kMembers; ++i) set.add({i});
    // Multiples of this number are never taken. With 100, for example, 30 of the 3,000 members
    // stay.
    const int stays = 50 + random() % 100;  // one of so many members
    std::array<std::map<int, int>, 2> visits;
    Kiv::Set<int>::Walk first(set), second(set);
    while (first.valid() || second.valid()) {
      // Steps the two walks in random turns, so each meets removals made during the other's steps.
      auto& walk = first.valid() && random() % 3 ? first : second;
      if (!walk.valid()) continue;
      const int present = walk->k;
      ++visits[&walk == &second][present];
      // Often takes the very member the walk stands on; next() must still find its way from there.
      if (present % stays) set.take(present);
      for (int i = random() % 8; i > 0; --i)
        if (const int k = random() % kMembers; k % stays) set.take(k);
      walk.next();
    }
    for (int i = 0; i < kMembers; ++i) {
      // A walk takes each member it meets unless that one stays, so in the end the multiples of
      // stays are all that is left.
      EXPECT_EQ(bool(set.find(i)), i % stays == 0);
      // A member that stays is seen once by each walk. One that goes is seen once or, if taken
      // before the walk got there, not at all.
      for (auto& seen : visits) EXPECT_TRUE(seen[i] == 1 || (seen[i] == 0 && i % stays)) << i;
    }
  });
}

class Leaf final : public Kiv::Entity {
 public:
  explicit Leaf(int key) : id_(key) {}
  KIV_KEY(int, id)
  KIV_SET(int, member)
  KIV_MAP(int, int, price)
};
class Branch final : public Kiv::Entity {
 public:
  explicit Branch(int key) : id_(key) {}
  KIV_KEY(int, id)
  KIV_ENTRIES(Leaf, leaf)
};
// Owns the entries of branch, so their changes reach its watches. chosen and grafted only name
// branches, and the tests put branches there that no collection created; hearing of changes in
// those takes a follow.
class Tree final : public Kiv::Entity {
 public:
  KIV_ENTRIES(Branch, branch)
  KIV_VALUE(Ptr<Branch>, chosen)
  KIV_MAP(int, Ptr<Branch>, grafted)
  KIV_VALUE(int, height, 3)
};

// Does nothing at its start, so heard holds only what watches were told.
struct Recorder : Kiv::StateMachine {
  void handleInitialized() override {}
  std::vector<std::string> heard;
};

TEST(Watch, HearsEveryRealChangeThreeLevelsUpOnceAndWithWhatItReplaced) {
  auto tree = Lumo::make<Tree>();
  struct Machine final : Recorder {
    explicit Machine(const Ptr<Tree>& tree) {
      // Joins the numbers without a separator: branch 1, leaf 2, member 5 becomes "125".
      auto say = [this](auto... parts) { heard.push_back((std::to_string(parts) + ... + "")); };
      watch<Tree::heightAttr>(tree, [=](const int* before) { say(*before); });
      watch<Tree::branchAttr, Branch::leafAttr, Leaf::memberAttr>(tree, [=](int b, int l, int m) { say(b, l, m); });
      watch<Tree::branchAttr, Branch::leafAttr, Leaf::priceAttr>(
          tree, [=](int, int, int k, const int* before) { say(k, before ? *before : -1); });
      watch<Tree::branchAttr>(tree, [=](int b) { say(b); });
    }
  };
  auto leaf = tree->branchIs(1)->leafIs(2);
  auto machine = Kiv::machine<Machine>(tree);
  auto expect = [&](std::vector<std::string> lines) { EXPECT_EQ(std::exchange(machine->heard, {}), lines); };
  // 3 is the initial height, so this is no change. The same goes for the second memberIs(5) and
  // for deleting 6, which isn't there.
  tree->heightIs(3);
  tree->heightIs(4);
  leaf->memberIs(5);
  leaf->memberIs(5);
  leaf->memberDel(6);
  expect({"3", "125"});
  leaf->priceIs(7, 70);
  leaf->priceIs(7, 70);
  leaf->priceIs(7, 71);
  EXPECT_EQ(*leaf->priceFind(7), 71);
  EXPECT_EQ(leaf->priceDel(7), 71);
  EXPECT_EQ(leaf->priceFind(7), nullptr);
  // The value before each change: none (-1) for the new key, 70 when 71 replaces it, 71 when the
  // key goes.
  expect({"7-1", "770", "771"});
  tree->branch(1)->leafDel(2);
  leaf->memberIs(8);  // no longer in the tree
  auto branch = tree->branchDel(1);
  branch->leafIs(2)->memberIs(9);
  expect({"1"});
  machine->hasNotificationActiveIs(false);
  // What changes while notices are off isn't told later either.
  tree->branchIs(3);
  machine->hasNotificationActiveIs(true);
  expect({});
}

TEST(Watch, ObserversAreCalledInTheOrderTheyCameAndANestedChangeIsToldFirst) {
  auto tree = Lumo::make<Tree>();
  std::string order;
  struct Machine final : Recorder {
    Machine(Ptr<Tree> tree, std::string& order, char name) {
      watch<Tree::heightAttr>(tree, [tree, &order, name] {
        order += name + std::to_string(tree->height());
        // Acts on height 1 alone, so that the later change to 5 stands.
        if (name == 'a' && tree->height() == 1) tree->heightIs(2);
      });
    }
  };
  auto b = Kiv::machine<Machine>(tree, order, 'b');
  auto a = Kiv::machine<Machine>(tree, order, 'a');
  auto c = Kiv::machine<Machine>(tree, order, 'c');
  tree->heightIs(1);
  // a's change to 2 is told to b, a and c before the change to 1 goes on to c, which then reads
  // the present height: hence c2 twice.
  EXPECT_EQ(order, "b1a1b2a2c2c2");
  order.clear();
  // The new b joins while the old one is still there, and so comes after c.
  b = Kiv::machine<Machine>(tree, order, 'b');
  tree->heightIs(5);
  EXPECT_EQ(order, "a5c5b5");
}

// A tree that changes from inside notices and walks as well, where observers come and go, too.
struct Meddlers {
  struct Observer final : Kiv::StateMachine {
    Observer(Meddlers& all, int number) {
      const auto hear = [&all, number](const auto&...) {
        // expectTold() adds a list before its change and removes it afterwards, so the last list
        // belongs to the change this notice is about.
        all.heard.back().push_back(number);
        if (all.random() % 2) all.act();
      };
      watch<Tree::branchAttr>(all.tree, hear);
      watch<Tree::branchAttr, Branch::leafAttr>(all.tree, hear);
      watch<Tree::branchAttr, Branch::leafAttr, Leaf::memberAttr>(all.tree, hear);
    }
    void handleInitialized() override {}
  };

  void act() {
    // Lets at most three calls nest; without a limit, reactions that act could go on waking each
    // other.
    if (depth > 2) return;
    ++depth;
    // One draw in 16 each adds an observer, drops one or walks the whole tree. The rest make a
    // change, as do draws that the number of observers rules out.
    const auto action = random() % 16;
    if (action == 0 && observers.size() < 6) {
      const int number = ++last;
      observers[number] = Kiv::machine<Observer>(*this, number);
    } else if (action == 1 && observers.size() > 2) {
      observers.erase(std::next(observers.begin(), random() % observers.size()));
    } else if (action == 2) {
      for (auto& branch : tree->branch())
        for (auto& leaf : branch.leaf())
          for ([[maybe_unused]] int member : leaf.member()) act();
    } else {
      expectTold();
    }
    --depth;
  }

  // One change reaches, in the order in which they came, all who were there before it and still are after it.
  void expectTold() {
    // The copy also holds references, so an observer dropped during the change lives on until the
    // check is done. It may or may not have been told, and both are accepted.
    const auto before = observers;
    const int lastBefore = last;
    heard.emplace_back();
    change();
    const std::vector<int> told = std::move(heard.back());
    heard.pop_back();
    // Finds no neighbours only if the numbers rise strictly: nobody told twice, nobody out of
    // order.
    EXPECT_EQ(std::adjacent_find(told.begin(), told.end(), std::greater_equal()), told.end());
    // Whoever joined during the change must not hear of it.
    EXPECT_TRUE(told.empty() || told.back() <= lastBefore);
    for (const auto& [number, observer] : before)
      EXPECT_TRUE(!observers.count(number) || std::binary_search(told.begin(), told.end(), number));
  }

  // Makes exactly one real change per call, which expectTold() relies on: it creates the first
  // missing level, or removes a branch or leaf, or toggles a member.
  void change() {
    const int b = random() % 3, l = random() % 3, m = random() % 12;
    const auto branch = tree->branch(b);
    if (!branch) return void(tree->branchIs(b));
    const auto leaf = branch->leaf(l);
    if (!leaf) return void(branch->leafIs(l));
    const auto kind = random() % 16;
    if (kind == 0) return void(tree->branchDel(b));
    if (kind == 1) return void(branch->leafDel(l));
    if (!leaf->memberDel(m)) leaf->memberIs(m);
  }

  std::mt19937& random;
  Ptr<Tree> tree = Lumo::make<Tree>();
  std::map<int, Ptr<Observer>> observers;  // in the order in which they came
  std::vector<std::vector<int>> heard;     // of each change under way, who has been told
  int last = 0, depth = 0;
};

TEST(Watch, EachChangeIsToldInOrderWhateverHappensMeanwhile) {
  Testbed::forEachSeed(40, [](std::mt19937& random) {
    Meddlers all{random};
    for (int i = 0; i < 100; ++i) all.act();
  });
}

TEST(Watch, WalksAndMachinesMayEndInsideANotice) {
  auto tree = Lumo::make<Tree>();
  auto leaf = tree->branchIs(1)->leafIs(1);
  for (int i = 0; i < 40; ++i) leaf->memberIs(i);
  // From here on only the tree holds the leaf, and after branchDel(1) below only the walks do.
  leaf = nullptr;
  struct Machine final : Recorder {
    Machine(const Ptr<Tree>& tree, Ptr<Machine>& self) {
      watch<Tree::branchAttr>(tree, [this, &self](int) {
        // Drops the last reference to the machine whose reaction is running. The machine must last
        // until the reaction returns, as the next line uses a member.
        self = nullptr;
        heard.push_back("still whole");
      });
    }
  };
  Ptr<Machine> machine;
  machine = Kiv::machine<Machine>(tree, machine);
  int seen = 0;
  for (auto& branch : tree->branch())
    for (auto& l : branch.leaf())
      for (int member : l.member()) {
        tree->branchDel(1);
        l.memberDel(member);
        ++seen;
      }
  // The branch went in the first turn and each member during its own, yet the walks reach all 40.
  EXPECT_EQ(seen, 40);
  EXPECT_FALSE(machine);

  leaf = tree->branchIs(1)->leafIs(1);
  for (int i = 0; i < 40; ++i) leaf->memberIs(i);
  seen = 0;
  for (int member : leaf->member()) {
    leaf->memberDel(member + 1);
    leaf->memberIs(member + 100);
    // A walk over the members alone doesn't keep the leaf. When its last reference goes, the walk
    // must end at once; another turn would use the null pointer.
    if (++seen == 30) {
      tree->branchDel(1);
      leaf = nullptr;
    }
  }
  EXPECT_EQ(seen, 30);
}

TEST(Follow, JoinsTheNewInputAndLeavesTheOldOne) {
  struct Machine final : Kiv::StateMachine {
    Machine(Ptr<Tree> t, std::string& l) : tree(t), log(l) {}
    void handleInitialized() override {
      follow<Tree::chosenAttr>(tree, [this](const Ptr<Branch>& now, const Ptr<Branch>& before) {
        log += std::to_string(before ? before->id() : 0) + ">" + std::to_string(now ? now->id() : 0) + " ";
        if (now && now->id() == 7) tree->chosenIs(nullptr);  // replaced before the watch below is made
        // now is null when chosen has been cleared, and then there is nothing to watch. For 7 it
        // is already out of date, and the watch must not take hold.
        watch<Branch::leafAttr>(now, [this](int leaf) { log += std::to_string(leaf) + " "; });
      });
    }
    Ptr<Tree> tree;
    std::string& log;
  };
  auto tree = Lumo::make<Tree>();
  auto one = Lumo::make<Branch>(1), seven = Lumo::make<Branch>(7);
  tree->chosenIs(one);
  std::string log;
  auto machine = Kiv::machine<Machine>(tree, log);
  one->leafIs(11);
  // follow() reports the value already there at once, with nothing before it: "0>1". Leaf 11 then
  // comes through the inner watch.
  EXPECT_EQ(std::exchange(log, ""), "0>1 11 ");
  tree->chosenIs(seven);
  seven->leafIs(12);
  one->leafIs(13);
  // Clearing chosen inside the reaction is told as "7>0" before the outer call goes on. Neither 12
  // nor 13 is heard: seven was replaced, one was left.
  EXPECT_EQ(std::exchange(log, ""), "1>7 7>0 ");
  tree->chosenIs(one);
  one->leafDel(13);
  EXPECT_EQ(std::exchange(log, ""), "0>1 13 ");
  machine = nullptr;
  one->leafDel(11);
  tree->chosenIs(nullptr);
  EXPECT_EQ(log, "");
}

TEST(Follow, JoinsEachEntryOfACollectionAndLeavesItWhenItGoes) {
  struct Machine final : Kiv::StateMachine {
    Machine(Ptr<Tree> t, std::string& l) : tree(t), log(l) {}
    void handleInitialized() override {
      followEach<Tree::branchAttr>(
          tree, [this](int key, const Ptr<const Branch>& now, const Ptr<const Branch>& before) {
            log += std::to_string(key) + (before ? "-" : "") + (now ? "+ " : " ");
            // The nested call for the removal comes through here as well and finds nothing left to
            // delete.
            if (key == 7) tree->branchDel(7);  // it goes before the watch below is made
            watch<Branch::leafAttr>(now, [this, key](int leaf) { log += std::to_string(key * 10 + leaf) + " "; });
          });
    }
    Ptr<Tree> tree;
    std::string& log;
  };
  auto tree = Lumo::make<Tree>();
  auto one = tree->branchIs(1);
  std::string log;
  auto machine = Kiv::machine<Machine>(tree, log);
  tree->branchIs(2)->leafIs(3);
  one->leafIs(4);
  // Branch 1 was there at the start, branch 2 came later. Leaves are logged as key * 10 + leaf: 23
  // is leaf 3 of branch 2.
  EXPECT_EQ(std::exchange(log, ""), "1+ 2+ 23 14 ");
  tree->branchDel(1);
  one->leafIs(5);
  tree->branchIs(1)->leafIs(6);
  // The new branch 1 is another entity than the one removed, so leaf 5 of the old one goes unheard
  // and leaf 6 of the new one is told.
  EXPECT_EQ(std::exchange(log, ""), "1- 1+ 16 ");
  auto seven = tree->branchIs(7);
  seven->leafIs(8);
  EXPECT_EQ(std::exchange(log, ""), "7+ 7- ");
  machine = nullptr;
  tree->branch(2)->leafDel(3);
  tree->branchDel(2);
  EXPECT_EQ(log, "");
}

TEST(Follow, LeavesAnEntityWhenAMapNamesAnotherInItsPlace) {
  struct Machine final : Kiv::StateMachine {
    Machine(const Ptr<Tree>& tree, std::string& log) {
      followEach<Tree::graftedAttr>(tree, [this, &log](int key, const Ptr<Branch>& now, const Ptr<Branch>&) {
        watch<Branch::leafAttr>(now, [key, &log](int leaf) { log += std::to_string(key * 10 + leaf) + " "; });
      });
    }
    void handleInitialized() override {}
  };
  auto tree = Lumo::make<Tree>();
  // Both have id 0, so the 1 in the log can only be the key in the map.
  auto first = Lumo::make<Branch>(0), second = Lumo::make<Branch>(0);
  tree->graftedIs(1, first);
  std::string log;
  auto machine = Kiv::machine<Machine>(tree, log);
  first->leafIs(1);
  tree->graftedIs(1, second);
  first->leafIs(2);
  second->leafIs(3);
  tree->graftedDel(1);
  second->leafIs(4);
  // Leaf 2 came to first after second had taken its place, and leaf 4 after the key was deleted.
  EXPECT_EQ(log, "11 13 ");
}

TEST(Rerun, AReactionThatWakesItselfRunsAgainAfterwards) {
  Kiv::Rerun rerun;
  int wanted = 1;
  std::string log;
  std::function<void()> react = [&] {
    rerun([&] {
      const int now = wanted;
      log += "(" + std::to_string(now);
      if (wanted < 3) {
        ++wanted;
        react();
        react();
      }
      log += ")";
    });
  };
  react();
  // Both calls made inside a run wait until it is over and count as one: each value appears once,
  // and no bracket opens inside another.
  EXPECT_EQ(log, "(1)(2)(3)");
}

TEST(Machine, AConstructorThatThrowsLeavesNoWatch) {
  struct Machine final : Recorder {
    explicit Machine(const Ptr<Tree>& tree) {
      watch<Tree::heightAttr>(tree, [this] { heard.clear(); });
      throw 1;
    }
  };
  auto tree = Lumo::make<Tree>();
  EXPECT_THROW(Kiv::machine<Machine>(tree), int);
  // Would run a reaction on a machine that no longer exists if the watch had outlived the
  // constructor's exception.
  tree->heightIs(1);
}

TEST(Machine, EndsWithoutItsEndingInACrash) {
  struct Machine final : Kiv::StateMachine {
    Machine(std::string* l, Ptr<Machine> inner) : log(l), held(std::move(inner)) {}
    void handleInitialized() override {}
    void handleDelete() override { *log += held ? "outer " : "inner "; }
    ~Machine() override { *log += "gone "; }
    std::string* log;
    Ptr<Machine> held;
  };
  std::string log;
  const auto pair = [&] { return Kiv::machine<Machine>(&log, Kiv::machine<Machine>(&log, nullptr)); };
  Kiv::abandon(pair());
  // abandon() skips handleDelete() for the outer machine and also for the inner one, which goes as
  // a member of the outer.
  EXPECT_EQ(std::exchange(log, ""), "gone gone ");
  pair();
  // The inner machine is released after the body of the outer destructor, so its handleDelete()
  // comes after the first "gone".
  EXPECT_EQ(log, "outer gone inner gone ");
}

TEST(Slot, KeepsAMachineOnEqualInputsAndTellsAReplacedOne) {
  struct Machine final : Kiv::StateMachine {
    Machine(Ptr<Tree> t, int n, std::string* l) : tree(t), number(n), log(l) {
      watch<Tree::heightAttr>(tree, [this] { *log += "!" + std::to_string(number); });
    }
    void handleInitialized() override {
      *log += "+" + std::to_string(number);
      tree->heightIs(number);
    }
    void handleDelete() override { *log += (replaced() ? "r" : "-") + std::to_string(number); }
    Ptr<Tree> tree;
    int number;
    std::string* log;
  };
  auto tree = Lumo::make<Tree>();
  std::string log;
  Kiv::Slot<Machine, Kiv::Replace::buildFirst, Ptr<Tree>, int, std::string*> first;
  Kiv::Slot<Machine, Kiv::Replace::dropFirst, Ptr<Tree>, int, std::string*> drop;
  first.ensure(tree, 1, &log);
  first.ensure(tree, 1, &log);
  first.ensure(tree, 2, &log);
  first.drop();
  first.ensure(tree, 2, &log);
  // The second ensure() has equal inputs and does nothing. With buildFirst, machine 2 starts
  // before machine 1 ends as replaced ("r1"), yet 1 isn't told of height 2. The last "+2" has no
  // "!2", as the height is 2 already.
  EXPECT_EQ(std::exchange(log, ""), "+1!1+2!2r1-2+2");
  // A fresh tree starts at height 3 again and isn't watched by the machine still in first.
  tree = Lumo::make<Tree>();
  drop.ensure(tree, 1, &log);
  drop.ensure(tree, 2, &log);
  // With dropFirst, machine 1 ends before machine 2 starts and doesn't count as replaced: "-1",
  // not "r1".
  EXPECT_EQ(log, "+1!1-1+2!2");
}

}  // namespace
