#include "MplsAgent/sr/SrLabels.h"

#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "platform/kiv/StateMachine.h"

namespace {

using Mpls::LabelBindingTable;
using Zonet::MplsLabel;

// Answers the next change of a label, once.
struct LabelReader final : Kiv::StateMachine {
  LabelReader(const Kiv::Ptr<const LabelBindingTable>& table, std::function<void()> once) : answer(std::move(once)) {
    watch<LabelBindingTable::bindingAttr, Mpls::FecLabelSet::mplsLsAttr>(table, [this](auto&, auto&) {
      if (const auto now = std::exchange(answer, nullptr)) now();
    });
  }
  void handleInitialized() override {}
  std::function<void()> answer;
};

TEST(SrLabelsTest, ALabelBoundWhileTheOldOneGoesStands) {
  const Mpls::FwdEqvClass fec("192.0.2.1/32");
  for (const MplsLabel overtaken : {MplsLabel(), MplsLabel(200)}) {
    const auto table = Lumo::make<LabelBindingTable>();
    MplsAgent::SrLabels::bind(*table, fec, MplsLabel(100));
    const auto reader =
        Kiv::machine<LabelReader>(table, [&] { MplsAgent::SrLabels::bind(*table, fec, MplsLabel(300)); });
    MplsAgent::SrLabels::bind(*table, fec, overtaken);
    ASSERT_TRUE(table->binding(fec));
    EXPECT_EQ(table->binding(fec)->mplsLss(), 1u);
    EXPECT_TRUE(table->binding(fec)->mplsLsHas({MplsLabel(300)}));
  }
}

}  // namespace
