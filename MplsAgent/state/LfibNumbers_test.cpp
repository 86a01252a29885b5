/*
 * Checks that numbers which an output LFIB names, but whose entries it lacks, are not given out
 * again.
 */
#include "MplsAgent/state/LfibNumbers.h"

#include <gtest/gtest.h>

#include "platform/mpls/writer/LfibViaIndexAllocator.h"

namespace MplsAgent {
namespace {

TEST(LfibNumbers, GoOnAboveThoseThatTheOutputsOnlyName) {
  constexpr auto kSource = Mpls::LFib::Source::isisSrV4Adjacency;
  const auto output = Lumo::make<Mpls::LfibStatus>(), lfib = Lumo::make<Mpls::LfibStatus>();
  // The route names via set 19, which is not stored. The one stored below is 3, and it names the
  // absent via 21.
  output->lfibRouteIs({{100}, {19, kSource}, kSource});
  Mpls::LfibViaSet viaSet({3, kSource});
  viaSet.viaKeyIs(0, {kSource, Mpls::LfibViaType::mpls, 21});
  output->viaSetIs(viaSet);

  LfibNumbers({output}).handleLfibBegin(kSource, lfib);
  const auto allocator = Mpls::lfibViaIndexAllocatorFactory(kSource, lfib);
  // The larger of 19 and 3 counts, so 20 is next.
  EXPECT_EQ(allocator->getViaSetKey(Mpls::LfibViaSetType::unicast).id, 20u);
  EXPECT_EQ(allocator->getViaKey(Mpls::LfibViaType::mpls).index, 22u);
}

}  // namespace
}  // namespace MplsAgent
