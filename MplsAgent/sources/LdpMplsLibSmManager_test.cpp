/*
 * Checks what reaches the label bindings from LDP's published status, label table and address
 * mapping, and what remains when these go. The fixture fills the label table and the mapping in
 * advance, so an import test only has to publish or withdraw a mapping table in a VRF. Under a
 * live manager, starting, stopping and replacing an import take a run of the scheduler, while
 * later changes of the mapping are expected at once.
 */
#include "MplsAgent/sources/LdpMplsLibSmManager.h"

#include <gtest/gtest.h>

#include "MplsAgent/sources/LdpLfibGenConfigSm.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Observer.h"

namespace {
using namespace MplsAgent;
using Ldp::LdpIdentifier;
using Ldp::LdpIdIntfIpMappingTable;
using Mpls::FwdEqvClass;
using Mpls::RouterId;
using Zonet::IpGenAddr;

const IpGenAddr kOne("10.0.1.1"), kTwo("10.0.1.2");
const FwdEqvClass kFec("10.0.0.1/32");

struct LdpImport : testing::Test {
  LdpImport() {
    shared->localLbtLabelIs({kFec, {100}});
    shared->peerLbtLabelIs({{.rtrIdValue = {2, 2, 2, 2}}, kFec, {200}});
    mapping->intfIpToLdpIdIs(kOne, {.lsrId = {1, 1, 1, 1}, .lblSpace = 3});
  }
  const Mpls::IntfIpToRouterIdMappingTable& routers() const { return *bindings.intfIpToId; }

  const Ptr<Zok::TaskScheduler> scheduler = Lumo::make<Zok::TaskScheduler>();
  const Ptr<Ldp::LdpStatusColl> ldpStatus = Lumo::make<Ldp::LdpStatusColl>();
  const LabelBindings bindings = LabelBindings::empty();
  const Ptr<CommonLibMemtab::LabelBindingTable> shared = Lumo::make<CommonLibMemtab::LabelBindingTable>();
  const Ptr<LdpIdIntfIpMappingTable> mapping = Lumo::make<LdpIdIntfIpMappingTable>();
};

TEST_F(LdpImport, RunsWhileTheDefaultVrfHasAMappingTable) {
  auto manager = Kiv::machine<LdpMplsLibSmManager>(ldpStatus, bindings, shared, scheduler);
  ldpStatus->grStatusIs("blue")->mappingTableIs(mapping);
  // Neither a table in another VRF nor a default VRF without a table may start the import.
  const auto grStatus = ldpStatus->grStatusIs(L3::DEFAULT_NS);
  scheduler->runUntilIdle();
  EXPECT_EQ(bindings.local->bindings(), 0u);
  EXPECT_EQ(routers().intfIpToIds(), 0u);

  grStatus->mappingTableIs(mapping);
  scheduler->runUntilIdle();
  EXPECT_TRUE(bindings.local->bindingHas(kFec));
  EXPECT_TRUE(bindings.peers->bindingTableHas({.rtrIdValue = {2, 2, 2, 2}}));
  EXPECT_EQ(routers().intfIpToId(kOne), (RouterId{.rtrIdValue = {1, 1, 1, 1}, .lblSpaceValue = 3}));
  // No turn runs from here to the deletion of the status, so these changes must be copied inside
  // their notices.
  mapping->intfIpToLdpIdIs(kOne, {.lsrId = {2, 2, 2, 2}});
  EXPECT_EQ(routers().intfIpToId(kOne), (RouterId{.rtrIdValue = {2, 2, 2, 2}}));
  mapping->intfIpToLdpIdIs(kOne, LdpIdentifier());
  EXPECT_FALSE(routers().intfIpToIdHas(kOne));
  // A label space without a router address still makes a valid identifier, so this address is
  // kept; the empty one before it meant removal.
  mapping->intfIpToLdpIdIs(kTwo, {.lblSpace = 1});
  EXPECT_TRUE(routers().intfIpToIdHas(kTwo));

  ldpStatus->grStatusDel(L3::DEFAULT_NS);
  scheduler->runUntilIdle();
  EXPECT_EQ(routers().intfIpToIds(), 0u);
  // The import has ended, so the deletion isn't heard and the old binding stays until the next
  // import finds the label missing.
  shared->localLbtLabelDel({kFec, {100}});
  EXPECT_TRUE(bindings.local->bindingHas(kFec));

  ldpStatus->grStatusIs(L3::DEFAULT_NS)->mappingTableIs(mapping);
  scheduler->runUntilIdle();
  EXPECT_FALSE(bindings.local->bindingHas(kFec));
  EXPECT_TRUE(routers().intfIpToIdHas(kTwo));
  manager = nullptr;
  EXPECT_EQ(routers().intfIpToIds(), 0u);
}

TEST_F(LdpImport, AnotherMappingTableChangesOnlyWhatDiffers) {
  const auto grStatus = ldpStatus->grStatusIs(L3::DEFAULT_NS);
  grStatus->mappingTableIs(mapping);
  const auto manager = Kiv::machine<LdpMplsLibSmManager>(ldpStatus, bindings, shared, scheduler);
  std::set<IpGenAddr> heard;
  const auto observer = Kiv::machine<Testbed::Observer>();
  observer->watch<Mpls::IntfIpToRouterIdMappingTable::intfIpToIdAttr>(
      bindings.intfIpToId, [&](const IpGenAddr& address) { heard.insert(address); });
  const auto next = Lumo::make<LdpIdIntfIpMappingTable>();
  next->intfIpToLdpIdIs(kOne, mapping->intfIpToLdpId(kOne));
  next->intfIpToLdpIdIs(kTwo, {.lsrId = {2, 2, 2, 2}});
  grStatus->mappingTableIs(next);
  scheduler->runUntilIdle();
  // A removal of kOne followed by its return would show up here, even though the end result were
  // the same.
  EXPECT_EQ(heard, std::set{kTwo});
  // The old table has no listener any more, so both addresses of the new one stay.
  mapping->intfIpToLdpIdDel(kOne);
  EXPECT_EQ(routers().intfIpToIds(), 2u);
}

TEST_F(LdpImport, EntropyLabelsFollowTheDefaultVrf) {
  const auto grStatus = ldpStatus->grStatusIs(L3::DEFAULT_NS);
  grStatus->entropyLabelIs(true);
  const auto config = Lumo::make<LfibGenConfig>();
  const auto machine = Kiv::machine<LdpLfibGenConfigSm>(ldpStatus, config);
  EXPECT_TRUE(config->entropyLabel());
  ldpStatus->grStatusIs("blue")->entropyLabelIs(true);
  grStatus->entropyLabelIs(false);
  EXPECT_FALSE(config->entropyLabel());
  grStatus->entropyLabelIs(true);
  // A status that goes leaves the last value, true, in place.
  ldpStatus->grStatusDel(L3::DEFAULT_NS);
  EXPECT_TRUE(config->entropyLabel());
}

}  // namespace
