/*
 * Creates entities from type names given as strings and checks that each has the type asked for; a
 * name that isn't registered shows up only at run time, as a null entity.
 */
#include <gtest/gtest.h>

#include "platform/kiv/TypeRegistry.h"

namespace {

// The paths at which agents share MPLS state name these types.
TEST(MplsTypes, AreCreatedByName) {
  for (const char* type :
       {"Mpls::Config", "Mpls::Hardware::Capability", "Mpls::RoutingInfo", "Mpls::RouteConfigInput",
        "Mpls::VrfLabelConfigInput", "Mpls::VrfQosMapConfig", "Mpls::VrfQosMapHwStatus", "Mpls::LfibCorestoreStatus",
        "Mpls::Status", "Mpls::MplsAgentRuntimeStatus", "Mpls::LfibInfo", "Mpls::Api::Status",
        "Mpls::Api::LabelManagerStatus", "Mpls::LfibStatus"}) {
    const auto entity = Kiv::createEntity(type, "");
    // Ends the test on null, because the next line dereferences the entity.
    ASSERT_TRUE(entity) << type;
    EXPECT_TRUE(Kiv::isOfType(*entity, type));
  }
}

}  // namespace
