/*
 * The tests drive the machine that gives vias the splits of their via sets, with hand-made inputs
 * and a scheduler that runs only when told to. One compares the output after a random history with
 * that of a machine started fresh on the same inputs. The others trace small cases by hand: a via
 * shared by two via sets, a restart, and a family so large that it follows in slices. Reader
 * checks besides that the notices of the output tell the same as its contents.
 */
#include "MplsAgent/split/LfibSplitMembershipSm.h"

#include <algorithm>

#include "platform/kiv/Kiv.h"
#include "testbed/Seeds.h"

namespace MplsAgent {
namespace {

using Mpls::LfibViaKey;
using Mpls::LfibViaSetKey;
using enum LfibSplitType;

LfibViaSetKey viaSet(uint32_t id) { return {.id = id, .source = Mpls::LFib::Source::ldp}; }
LfibViaKey via(uint32_t index) { return {Mpls::LFib::Source::ldp, Mpls::LfibViaType::mpls, index}; }

struct World {
  Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  Ptr<LfibViaSetKeyViaKeyInfoColl> vias = Lumo::make<LfibViaSetKeyViaKeyInfoColl>("lvskvkic");
  Ptr<LfibViaSetKeyLfibSplitInfoColl> splits = Lumo::make<LfibViaSetKeyLfibSplitInfoColl>("lvsklsic");
  Ptr<LfibViaKeyLfibSplitInfoColl> output = Lumo::make<LfibViaKeyLfibSplitInfoColl>("lvklsic");

  Ptr<ViaKeyLfibSplitSm> machine() const { return Kiv::machine<ViaKeyLfibSplitSm>(vias, splits, output, scheduler); }
  bool in(uint32_t index, LfibSplitType split) const { return output->keyHas({via(index), split}); }
};

auto sorted(const Ptr<LfibViaKeyLfibSplitInfoColl>& output) {
  auto links = output->links();
  std::sort(links.begin(), links.end());
  return links;
}

// Changes the inputs now and then from inside their notices, as other machines do that were there first or come later.
struct Meddler final : Kiv::StateMachine {
  // The change runs inside the notice, so the machine under test may hear of an input that has
  // already moved on.
  Meddler(const World& world, std::function<void()> change) {
    watch<LfibViaSetKeyViaKeyInfoColl::linkAttr>(world.vias, [change](const auto&) { change(); });
    watch<LfibViaSetKeyLfibSplitInfoColl::keyAttr>(world.splits, [change](const auto&) { change(); });
  }
  void handleInitialized() override {}
};

// Knows the vias of each split by the news alone.
struct Reader final : Kiv::StateMachine {
  explicit Reader(const Ptr<LfibViaKeyLfibSplitInfoColl>& output) {
    // The notice only names the pair; whether it came or went is asked of the output.
    watch<LfibViaKeyLfibSplitInfoColl::keyAttr>(output, [=, this](const ViaKeyLfibSplitPair& pair) {
      output->keyHas(pair) ? void(pairs.insert(pair)) : void(pairs.erase(pair));
    });
  }
  void handleInitialized() override {}
  std::set<ViaKeyLfibSplitPair> pairs;
};

TEST(ViaKeyLfibSplitSm, AnyHistoryEndsAsAFreshStart) {
  Testbed::forEachSeed(400, [](std::mt19937& random) {
    World world;
    world.scheduler->sliceIs(3);
    int depth = 0;
    std::function<void()> change = [&] {
      // The outermost call goes on regardless, a nested one in one case of three, and never more
      // than five deep, so that the recursion ends.
      if (depth && random() % 3) return;
      if (depth > 4) return;
      ++depth;
      const LfibViaSetKey set = viaSet(random() % 6);
      const LfibViaKey member = via(random() % 12);
      const auto split = static_cast<LfibSplitType>(random() % 5);
      // Of six draws, two add a link, one removes one, one empties the via set and two change its
      // split.
      switch (random() % 6) {
        case 0:
        case 1:
          world.vias->linkIs(set, member);
          break;
        case 2:
          world.vias->linkDel(set, member);
          break;
        case 3:
          for (const LfibViaKey& each : world.vias->values(set)) world.vias->linkDel(set, each);
          break;
        default:
          world.splits->lfibSplitIs(set, split);
      }
      --depth;
    };
    // The reader must be there before the first link enters the output, since it knows nothing but
    // the notices.
    auto reader = Kiv::machine<Reader>(world.output);
    // One meddler registers before the machine and one after it, so changes come from both sides
    // of its own handler.
    auto first = Kiv::machine<Meddler>(world, change);
    auto machine = world.machine();
    auto last = Kiv::machine<Meddler>(world, change);
    for (int i = 0; i < 200; ++i) {
      change();
      // The new machine starts before the old one is released, so for a moment both work on the
      // same output.
      if (random() % 50 == 0) machine = world.machine();
      if (random() % 4 == 0) world.scheduler->runNext();
    }
    world.scheduler->runUntilIdle();

    // The copy shares the inputs and the scheduler; only the output is replaced.
    World fresh = world;
    fresh.output = Lumo::make<LfibViaKeyLfibSplitInfoColl>("fresh");
    auto second = fresh.machine();
    EXPECT_EQ(sorted(world.output), sorted(fresh.output));
    // The reader has each key of the output, and as many as the output has, so the two sets are
    // equal.
    for (const auto& link : world.output->links()) EXPECT_EQ(reader->pairs.count(link.key), 1u);
    EXPECT_EQ(reader->pairs.size(), world.output->keys());
  });
}

TEST(ViaKeyLfibSplitSm, AViaIsInASplitWhileOneOfItsViaSetsIs) {
  World world;
  auto machine = world.machine();
  auto reader = Kiv::machine<Reader>(world.output);
  world.vias->linkIs(viaSet(1), via(7));
  world.vias->linkIs(viaSet(2), via(7));
  EXPECT_EQ(world.output->keys(), 0u);
  world.splits->lfibSplitIs(viaSet(1), transit);
  world.splits->lfibSplitIs(viaSet(2), transit);
  // Via set 1 leaves transit, but via set 2 still links via 7 to it.
  world.splits->lfibSplitIs(viaSet(1), unknownLfib);
  EXPECT_TRUE(world.in(7, transit));
  world.splits->lfibSplitIs(viaSet(1), decap);
  EXPECT_TRUE(world.in(7, transit) && world.in(7, decap));
  // This was the last via set in transit that had via 7.
  world.vias->linkDel(viaSet(2), via(7));
  EXPECT_FALSE(world.in(7, transit));
  machine = nullptr;
  world.splits->lfibSplitIs(viaSet(1), unknownLfib);
  EXPECT_TRUE(world.in(7, decap));  // until the next machine comes
  // handleInitialized() finds the link to decap, which the inputs no longer bear out, and deletes
  // it.
  machine = world.machine();
  EXPECT_FALSE(world.in(7, decap));
}

TEST(ViaKeyLfibSplitSm, ALargeFamilyFollowsInSlices) {
  World world;
  world.scheduler->sliceIs(1500);
  auto machine = world.machine();
  // 4000 vias are more than kAtOnce, so the change of split below only queues a walk.
  for (uint32_t i = 0; i < 4000; ++i) world.vias->linkIs(viaSet(1), via(i));
  world.splits->lfibSplitIs(viaSet(1), transit);
  EXPECT_EQ(world.output->keys(), 0u);
  EXPECT_TRUE(world.scheduler->runNext());
  // The tolerance of 1 leaves open whether the start of the walk counts as a step of the slice.
  EXPECT_NEAR(world.output->keys(), 1500, 1);
  // The walk is under way, so a second one is queued. The 2500 or so vias still to come go
  // straight to decap, and the second walk moves the first 1500.
  world.splits->lfibSplitIs(viaSet(1), decap);
  world.scheduler->runUntilIdle();
  // The keys are pairs of via and split, so 4000 means that no via is left in transit as well.
  EXPECT_EQ(world.output->keys(), 4000u);
  EXPECT_TRUE(world.in(3999, decap));
}

}  // namespace
}  // namespace MplsAgent
