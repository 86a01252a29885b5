/*
 * Checks what the machine publishes for given settings and capabilities, both for inputs set
 * before it starts and for changes while it runs. Each test writes to the configuration or
 * hardware object and reads the routing info straight afterwards, with no event loop to drive, so
 * it relies on handlers running inside the write.
 */
#include "MplsAgent/staticconfig/MplsGlobalConfigSm.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/kiv/Kiv.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Observer.h"
#include "testbed/Text.h"

namespace {
using namespace MplsAgent;
using Mpls::TtlMode, Zonet::IntfId;

// start() is separate from the set-up, so that a test can first fill the inputs, or the output as
// an earlier machine would have left it.
struct MplsGlobalConfig : testing::Test {
  void start() { machine = Kiv::machine<MplsGlobalConfigSm>(config, hardware, info); }
  std::set<IntfId> disabled() const { return Testbed::setOf<IntfId>(info->mplsRoutingDisabledIntf()); }

  Ptr<Mpls::Config> config = Lumo::make<Mpls::Config>();
  Ptr<Mpls::Hardware::Capability> hardware = Lumo::make<Mpls::Hardware::Capability>();
  Ptr<Mpls::RoutingInfo> info = Lumo::make<Mpls::RoutingInfo>();
  Ptr<MplsGlobalConfigSm> machine;
};

TEST_F(MplsGlobalConfig, TheHardwareLimitsEntropyLabelsAndLookups) {
  config->entropyLabelPopIs(true);
  config->mplsLookupLabelCountIs(3);
  hardware->mplsLookupLabelMaxCountIs(3);
  start();
  // Nothing has set the entropy label capability yet, so the configured wish alone is not enough.
  // The count of 3 just equals the maximum and passes.
  EXPECT_FALSE(info->entropyLabelPop());
  EXPECT_EQ(info->mplsLookupLabelCount(), 3u);

  hardware->mplsEntropyLabelSupportedIs(true);
  EXPECT_TRUE(info->entropyLabelPop());
  // The configured count is still 3, now above the maximum, so 1 is expected and not 2.
  hardware->mplsLookupLabelMaxCountIs(2);
  EXPECT_EQ(info->mplsLookupLabelCount(), 1u);
  config->mplsLookupLabelCountIs(2);
  EXPECT_EQ(info->mplsLookupLabelCount(), 2u);
  config->mplsLookupLabelCountIs(0);
  EXPECT_EQ(info->mplsLookupLabelCount(), 1u);
}

TEST_F(MplsGlobalConfig, TerminationModesAreAPairThatTheHardwareAccepts) {
  start();
  struct {
    bool mayDiffer;
    Mpls::LabelPopMode configured, published;
  } cases[] = {
      {false, {TtlMode::uniform, TtlMode::uniform}, {TtlMode::uniform, TtlMode::uniform}},
      {true, {TtlMode::uniform, TtlMode::pipe}, {TtlMode::pipe, TtlMode::pipe}},
      {true, {TtlMode::pipe, TtlMode::uniform}, {TtlMode::pipe, TtlMode::uniform}},
      {false, {TtlMode::pipe, TtlMode::uniform}, {TtlMode::pipe, TtlMode::pipe}},
  };
  // One machine runs through all cases. The last configures the same pair as the third, so there
  // it is the capability's change alone that must turn both modes to pipe.
  for (const auto& c : cases) {
    hardware->mplsTerminationModesMayDifferIs(c.mayDiffer);
    config->labelTerminationModeIs(c.configured);
    EXPECT_EQ((Mpls::LabelPopMode{info->labelTerminationTtlMode(), info->labelTerminationDscpMode()}), c.published);
  }
}

TEST_F(MplsGlobalConfig, InterfacesFollowTheConfigurationAndNoneIsLeftFromAnEarlierRun) {
  const IntfId off("Ethernet1"), on("Ethernet2"), left("Ethernet3");
  // Written straight into the output, as if published by an earlier machine; no configuration
  // entry names it.
  info->mplsRoutingDisabledIntfIs(left);
  config->mplsRoutingDisabledIntfIs(off, true);
  config->mplsRoutingDisabledIntfIs(on, false);
  start();
  EXPECT_EQ(disabled(), std::set{off});
  config->mplsRoutingDisabledIntfIs(on, true);
  // Deletes the entry instead of setting it to false, so both ways of enabling an interface again
  // are covered.
  config->mplsRoutingDisabledIntfDel(off);
  EXPECT_EQ(disabled(), std::set{on});
}

// A reader of the version finds the other four as configured with it.
TEST_F(MplsGlobalConfig, TheVersionOfTheEncapsulationModeIsPublishedLast) {
  start();
  Mpls::LabelEncapsulationMode seen;
  // Copies the values at the moment the version changes. If the version were written before
  // another value, the copy would hold that value's old state and differ from mode.
  const auto reader = Testbed::onChange<Mpls::RoutingInfo::labelEncapsulationModeVersionAttr>(info, [&] {
    seen = {info->labelEncapsulationTtlMode(), info->labelEncapsulationExpMode(), info->labelEncapsulationTtlValue(),
            info->labelEncapsulationExpValue(), info->labelEncapsulationModeVersion()};
  });
  const Mpls::LabelEncapsulationMode mode{TtlMode::pipe, TtlMode::uniform, 64, 5, 9};
  config->labelEncapsulationModeIs(mode);
  EXPECT_EQ(seen, mode);
}

TEST_F(MplsGlobalConfig, TheRestIsCopied) {
  start();
  config->mplsRoutingIs(true);
  config->mplsLookupFallbackIpIs(true);
  // The two modes differ, so a mix-up of TTL and DSCP would show. The rule for termination modes
  // would have turned this pair into pipe for both.
  config->labelPhpModeIs({TtlMode::uniform, TtlMode::pipe});
  EXPECT_TRUE(info->mplsRouting());
  EXPECT_TRUE(info->mplsLookupFallbackIp());
  EXPECT_EQ(info->labelPhpTtlMode(), TtlMode::uniform);
  EXPECT_EQ(info->labelPhpDscpMode(), TtlMode::pipe);
}

}  // namespace
