/*
 * Checks that bind() gives way when a watcher of the table binds the same FEC from within its
 * notice. In each case the last label bound by the watcher, 300, must be the only one left.
 */
#include "MplsAgent/sr/SrLabels.h"

#include <gtest/gtest.h>

#include <utility>

#include "testbed/Observer.h"

namespace {

using Mpls::LabelBindingTable;
using Zonet::MplsLabel;

TEST(SrLabelsTest, ALabelBoundWhileTheOldOneGoesStands) {
  const Mpls::FwdEqvClass fec("192.0.2.1/32");
  const MplsLabel none;
  const struct {
    MplsLabel first, overtaken, between;
  } cases[] = {{100, none, 300}, {100, 200, 300}, {100, none, none}, {100, 200, none}, {none, 200, 300}};
  for (const auto& labels : cases) {
    const auto table = Lumo::make<LabelBindingTable>();
    MplsAgent::SrLabels::bind(*table, fec, labels.first);
    bool done = false;
    const auto answer = [&](const auto&...) {
      // The two calls of bind() below give notices of their own, which come back here; without the
      // flag the answer would call itself again and again.
      if (std::exchange(done, true)) return;
      MplsAgent::SrLabels::bind(*table, fec, labels.between);
      MplsAgent::SrLabels::bind(*table, fec, MplsLabel(300));
    };
    const auto reader = Kiv::machine<Testbed::Observer>();
    reader->watch<LabelBindingTable::bindingAttr>(table, answer);
    // The first watch hears a binding come or go, this one a change to the labels within a
    // binding.
    reader->watch<LabelBindingTable::bindingAttr, Mpls::FecLabelSet::mplsLsAttr>(table, answer);

    MplsAgent::SrLabels::bind(*table, fec, labels.overtaken);
    ASSERT_TRUE(table->binding(fec));
    EXPECT_EQ(table->binding(fec)->mplsLss(), 1u);
    EXPECT_TRUE(table->binding(fec)->mplsLsHas({MplsLabel(300)}));
  }
}

}  // namespace
