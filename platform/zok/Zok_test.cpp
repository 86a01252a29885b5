/*
 * Drives the scheduler and the queues built on it through simulated time. A scheduled task waits
 * until the test turns the loop, and runUntilIdle() leaves the clock alone, so delayed work stays
 * put until runFor() or currentTimeIs() moves it. Small slices make the point where a queue yields
 * predictable. Callbacks append what they see to local strings and counters, which are then
 * compared with the expected order.
 */
#include <gtest/gtest.h>

#include "platform/kiv/Kiv.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

namespace {
using Lumo::Ptr;
using Zok::TaskScheduler;

struct Worker final : Kiv::StateMachine {
  Worker(Ptr<TaskScheduler> scheduler, std::function<void(int)> review, Zok::Seconds delay)
      : queue(this, scheduler, "worker", std::move(review), delay) {}
  void handleInitialized() override {}
  Zok::ReviewQueue<int> queue;
};

TEST(TimerTask, ADayPassesInNoTime) {
  auto scheduler = Lumo::make<TaskScheduler>();
  std::string order;
  Zok::TimerTask a(nullptr, scheduler, "a", [&] { order += 'a'; });
  // The function names its own task, which works because b is captured by reference and first
  // called after its construction.
  Zok::TimerTask b(nullptr, scheduler, "b", [&] {
    order += 'b';
    EXPECT_FALSE(b.taskScheduled());
    b.scheduleTaskDelay(3600);
  });
  a.scheduleTaskDelay(60);
  b.scheduleTask();
  b.scheduleTask();
  EXPECT_EQ(order, "");
  scheduler->runUntilIdle();
  EXPECT_EQ(order, "b");
  // 0 + 70 is later than the 60 already set, so the request changes nothing.
  a.scheduleTaskLowestDelay(70);
  EXPECT_EQ(a.currentExpirationTime(), 60);
  scheduler->runFor(59.5);
  EXPECT_EQ(order, "b");
  scheduler->runFor(0.5);
  EXPECT_EQ(order, "ba");
  // The clock goes from 60 to 86460. b is due at 3600, 7200 and so on up to 86400, which makes 24
  // calls; the next would be at 90000.
  scheduler->runFor(86400);
  EXPECT_EQ(order, "ba" + std::string(24, 'b'));
  b.stopTimerTask();
  EXPECT_EQ(scheduler->nextDue(), Kiv::kNever);
}

TEST(TimerTask, WhoIsAskedAgainKeepsItsTurn) {
  auto scheduler = Lumo::make<TaskScheduler>();
  int runs = 0, slices = 0;
  Zok::TimerTask woken(nullptr, scheduler, "woken", [&] { ++runs; });
  // Asks for woken before the caller asks for its own next turn. As a repeated request keeps its
  // place, the turns go first, second, woken, and the tenth slice comes after the fourth run of
  // woken.
  std::function<void()> walk = [&] { woken.scheduleTask(), ++slices; };
  Zok::TimerTask first(nullptr, scheduler, "first", [&] { walk(), first.scheduleTask(); });
  Zok::TimerTask second(nullptr, scheduler, "second", [&] { walk(), second.scheduleTask(); });
  first.scheduleTask();
  second.scheduleTask();
  while (slices < 10) scheduler->runNext();
  EXPECT_GE(runs, 4);  // two that never end don't keep it waiting
}

struct Leaf final : Kiv::Entity {
  explicit Leaf(int key) : number_(key) { ++alive; }
  ~Leaf() override { --alive; }
  // Counts the leaves that exist, across all tests, so that a test can see when destruction really
  // happens.
  inline static int alive = 0;
  KIV_KEY(int, number)
  KIV_VALUE(int, value)
};
struct Tree final : Kiv::Entity {
  KIV_ENTRIES(Leaf, leaf)
};
Ptr<Tree> treeOf(int leaves) {
  auto tree = Lumo::make<Tree>();
  for (int i = 0; i < leaves; ++i) tree->leafIs(i);
  return tree;
}

TEST(TaskScheduler, AHugeCollectionEndsWithTheRoomThatItHasTakenAhead) {
  // The returned Ptr is a temporary, so the tree loses its last reference at the end of this
  // statement.
  treeOf(131'000);
  EXPECT_EQ(Leaf::alive, 0);
}

TEST(TaskScheduler, LargeCollectionsEndBetweenTheTasks) {
  treeOf(5000);
  EXPECT_EQ(Leaf::alive, 0);  // nobody could do it later

  auto scheduler = Lumo::make<TaskScheduler>();
  scheduler->sliceIs(50);
  int runs = 0;
  // Always has its next turn waiting, so the removal of leaves has to share the loop with it.
  Zok::TimerTask task(nullptr, scheduler, "task", [&] { ++runs, task.scheduleTask(); });
  auto tree = treeOf(5000);
  const Ptr<Leaf> kept = tree->leaf(4000);
  auto walk = tree->leaf().begin();
  tree = nullptr;
  // The iterator outlives its collection: it must find the end here and not step on to the leaves
  // that still await destruction.
  ++walk;
  EXPECT_FALSE(walk != Kiv::EntryRange<Leaf>::End());
  EXPECT_EQ(Leaf::alive, 5000);
  kept->valueIs(1);  // climbs nowhere
  // With a task due, only every second runNext() destroys leaves. The limit of 100 runs ends the
  // loop if they are never removed.
  task.scheduleTask();
  while (Leaf::alive > 1 && runs < 100) scheduler->runNext();
  EXPECT_EQ(Leaf::alive, 1);
  EXPECT_GT(runs, 3);
  EXPECT_LT(runs, 10);

  treeOf(5000);
  // Without a due task every call destroys leaves, but one call must still not take all 5000. The
  // one that remains at the end is kept.
  task.stopTimerTask();
  EXPECT_TRUE(scheduler->runNext());
  EXPECT_GT(Leaf::alive, 1);
  scheduler->runFor(1);
  EXPECT_EQ(Leaf::alive, 1);
}

TEST(ReviewQueue, AKeyWaitsOnceAndMayComeBackWhileItIsReviewed) {
  auto scheduler = Lumo::make<TaskScheduler>();
  scheduler->sliceIs(2);
  std::vector<int> seen;
  // Declared before it is assigned, because the review function refers to it.
  Ptr<Worker> worker;
  worker = Kiv::machine<Worker>(
      scheduler,
      [&](int key) {
        seen.push_back(key);
        // The key comes back behind 3, which still waits. At its second review seen holds 4
        // entries, so it is not added again.
        if (key == 1 && seen.size() < 4) worker->queue.add(1);
      },
      0.1);
  for (int key : {1, 2, 1, 3}) worker->queue.add(key);
  EXPECT_EQ(worker->queue.pending(), 3u);
  scheduler->runUntilIdle();
  EXPECT_TRUE(seen.empty());
  scheduler->currentTimeIs(0.1);
  EXPECT_TRUE(scheduler->runNext());
  EXPECT_EQ(seen, (std::vector{1, 2}));
  // Time stands at 0.1, so this shows that the rest of the keys, the returned 1 included, doesn't
  // wait out another delay.
  scheduler->runUntilIdle();
  EXPECT_EQ(seen, (std::vector{1, 2, 3, 1}));
}

TEST(ReviewQueue, AMachineMayEndInItsOwnReview) {
  auto scheduler = Lumo::make<TaskScheduler>();
  Ptr<Worker> worker;
  int seen = 0;
  worker = Kiv::machine<Worker>(
      scheduler, [&](int) { ++seen, worker = nullptr; }, 0);
  worker->queue.add(1);
  worker->queue.add(2);
  scheduler->runUntilIdle();
  EXPECT_EQ(seen, 2);  // held until the run is over
  EXPECT_EQ(scheduler->nextDue(), Kiv::kNever);
}

TEST(WalkQueue, WalksOneAfterTheOtherInSlicesAndTellsTheirEnds) {
  auto scheduler = Lumo::make<TaskScheduler>();
  scheduler->sliceIs(2);
  Zok::WalkQueue walks(nullptr, scheduler, "walks");
  std::string seen;
  const auto step = [&](char c) { seen += c; };
  walks.add(std::string("abc"), step, [&] {
    seen += '.';
    // A walk leaves the queue before its done() is called, so what is left here is the second
    // walk.
    EXPECT_FALSE(walks.empty());
  });
  // A walk over nothing never calls step, but its end is still reported, in its turn.
  walks.add(std::string(), step, [&] {
    seen += '!';
    EXPECT_TRUE(walks.empty());
    walks.add(std::string("d"), step);
  });
  EXPECT_TRUE(scheduler->runNext());
  EXPECT_EQ(seen, "ab");
  scheduler->runUntilIdle();
  EXPECT_EQ(seen, "abc.!d");
  EXPECT_TRUE(walks.empty());
}

TEST(WalkQueue, AWalkThatWaitsServesAllWhoAskMeanwhile) {
  auto scheduler = Lumo::make<TaskScheduler>();
  scheduler->sliceIs(1);
  Zok::WalkQueue walks(nullptr, scheduler, "walks");
  const auto tree = treeOf(0);
  std::string seen;
  // addOnce() knows a repeated request by the types of its collection and function. All requests
  // must therefore come from this one lambda expression.
  const auto ask = [&] { walks.addOnce(tree->leaf(), [&](const Leaf& leaf) { seen += '0' + leaf.number(); }); };
  ask();
  tree->leafIs(1), tree->leafIs(2);
  // Replaces the first walk, which has not begun and was set up while the tree was empty.
  ask();
  scheduler->runNext();
  // The walk under way has begun, so the first call adds another and the second replaces that one.
  // Two full passes give "1212".
  ask(), ask();
  scheduler->runUntilIdle();
  EXPECT_EQ(seen, "1212");
}

TEST(Backlog, CountsWorkFromItsRequestToItsEndAndNothingElse) {
  const auto scheduler = Lumo::make<TaskScheduler>();
  const auto all = Lumo::make<Zok::Backlog>(scheduler);
  // Built on the scheduler of all, so work that waits on some counts in both.
  const auto some = Lumo::make<Zok::Backlog>(all->scheduler());
  Zok::TimerTask clock(nullptr, some->scheduler(), "clock", [] {});
  Zok::WorkTask foreign(nullptr, scheduler, "foreign", [] {});
  // Neither counts: clock is a plain TimerTask, and foreign waits on the scheduler beneath both
  // backlogs.
  clock.scheduleTaskDelay(60), foreign.scheduleTaskDelay(60);
  EXPECT_TRUE(all->empty());

  Zok::WalkQueue walks(nullptr, some->scheduler(), "walks");
  int reviews = 0, runs = 0;
  auto worker = Kiv::machine<Worker>(
      some->scheduler(),
      [&](int) { ++reviews, walks.add(std::string("a"), [&](char) { EXPECT_FALSE(all->empty()); }); }, 1);
  worker->queue.endOfRunIs([&] { ++runs; });
  worker->queue.add(1), worker->queue.add(2);
  scheduler->runFor(0.5);
  EXPECT_FALSE(some->empty() || all->empty());
  // Reviews both keys at 0.5, before their delay of 1 is over, and they make up a single run.
  worker->queue.runNow();
  scheduler->runUntilIdle();
  EXPECT_EQ(std::pair(reviews, runs), std::pair(2, 1));
  EXPECT_TRUE(some->empty() && all->empty());

  worker->queue.add(3);
  worker = nullptr;
  EXPECT_FALSE(some->empty());  // a successor may be on its way
  scheduler->runUntilIdle();
  EXPECT_TRUE(some->empty() && all->empty());
}

}  // namespace
