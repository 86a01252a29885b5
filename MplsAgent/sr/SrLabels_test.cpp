#include "MplsAgent/sr/SrLabels.h"

#include <gtest/gtest.h>

#include <utility>

#include "testbed/Observer.h"

namespace {

using Mpls::LabelBindingTable;
using Zonet::MplsLabel;

TEST(SrLabelsTest, ALabelBoundWhileTheOldOneGoesStands) {
  const Mpls::FwdEqvClass fec("192.0.2.1/32");
  for (const MplsLabel overtaken : {MplsLabel(), MplsLabel(200)}) {
    const auto table = Lumo::make<LabelBindingTable>();
    MplsAgent::SrLabels::bind(*table, fec, MplsLabel(100));
    bool done = false;
    const auto reader = Testbed::onChange<LabelBindingTable::bindingAttr, Mpls::FecLabelSet::mplsLsAttr>(table, [&] {
      if (!std::exchange(done, true)) MplsAgent::SrLabels::bind(*table, fec, MplsLabel(300));
    });

    MplsAgent::SrLabels::bind(*table, fec, overtaken);
    ASSERT_TRUE(table->binding(fec));
    EXPECT_EQ(table->binding(fec)->mplsLss(), 1u);
    EXPECT_TRUE(table->binding(fec)->mplsLsHas({MplsLabel(300)}));
  }
}

}  // namespace
