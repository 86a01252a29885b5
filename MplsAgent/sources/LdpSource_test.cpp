// The label source LDP from what others publish to its FecConfigs.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "MplsAgent/fec/FecConfigSm.h"
#include "MplsAgent/sources/LdpLfibNexthopSmManager.h"
#include "MplsAgent/sources/LdpMplsLibSmManager.h"
#include "platform/kiv/value/Text.h"
#include "testbed/Resolver.h"
#include "testbed/Seeds.h"
#include "testbed/random/Dice.h"

namespace {
using namespace MplsAgent;
using Mpls::FibVia;
using Mpls::FwdEqvClass;
using Mpls::RouterId;
using Testbed::Resolver;
using Testbed::setOf;
using Zonet::IntfId;
using Zonet::IpGenAddr;

// What a FecConfig says, or should.
struct Record {
  std::set<Mpls::MplsDynamicLabelStack> mplsLs;
  std::set<FibVia> viaAllIntf;
  // Holds only the vias whose interface has MPLS routing, each with the router that owns its next
  // hop; that router is empty when the mapping doesn't know the address.
  std::map<FibVia, RouterId> via;
  std::set<RouterId> downstreamLsr, mappedLsr;
  bool downstreamLsrMappingAvail = false;
  Routing::MetricPref metricPref;
  bool operator==(const Record&) const = default;
  friend std::ostream& operator<<(std::ostream& out, const Record& record) {
    // The binding takes the members in the order of their declaration, so a new member must be
    // added here too, or this won't compile.
    const auto& [labels, all, usable, downstream, mapped, available, metric] = record;
    return out << testing::PrintToString(std::tie(labels, all, usable, downstream, mapped, available, metric));
  }
};

// Plays the part of everyone around the LDP source. change() alters the published tables at
// random, restart() replaces the machines on the same tables, and settle() brings the tables into
// a state that determines the result. After that records() can be compared with expectedRecords(),
// which works the result out from the published tables alone.
class World : public Testbed::Dice {
 public:
  explicit World(std::mt19937& numbers) : Dice{numbers} {
    // Three items per turn split longer work, so that changes land in the middle of it.
    scheduler_->sliceIs(3);
    config_->localLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTable>());
    config_->peerLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTableColl>());
    config_->intfIpToIdIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
  }

  // A change of anything that others publish.
  void change() {
    const FwdEqvClass fec = this->fec();
    const RouterId peer{.rtrIdValue = lsrId()};
    const Mpls::MplsDynamicLabelStack stack{100 + below(2)};
    const Resolver& resolver = resolvers_[below(2)];
    const auto answers = resolver.answers->vrf(L3::DEFAULT_NS);
    const auto vias = resolver.ways->vrf(L3::DEFAULT_NS);
    // Answers draw from the same ids 1 to 3 as the ways, so an answer may name a way that isn't
    // published, or one that another FEC uses too.
    const Routing::ResolverId id{1 + below(3)};
    const IntfId intf = this->intf();
    const auto grStatus = ldpStatus_->grStatus(L3::DEFAULT_NS);
    switch (below(20)) {
      case 0:
      case 1:
        return shared_->localLbtLabelIs({fec, stack});
      case 2:
        return void(shared_->localLbtLabelDel({fec, stack}));
      case 3:
      case 4:
        return shared_->peerLbtLabelIs({peer, fec, stack});
      case 5:
        return void(shared_->peerLbtLabelDel({peer, fec, stack}));
      case 6:
      case 7:
        return mappings_[below(2)]->intfIpToLdpIdIs(nextHop(), {.lsrId = lsrId()});
      case 8:
        return void(mappings_[below(2)]->intfIpToLdpIdDel(nextHop()));
      case 9:
      case 10:
      case 11:
        if (answers) answers->nexthopIs(fec.prefix().ipGenAddr(), {id, {below(3), 110}});
        return;
      case 12:
        if (answers) answers->nexthopDel(fec.prefix().ipGenAddr());
        return;
      case 13:
      case 14:
        if (vias) vias->nexthopResolverIdViaIs(id, someVias());
        return;
      case 15:
        if (vias) vias->nexthopResolverIdViaDel(id);
        return;
      case 16:
        if (!mplsInfo_->mplsRoutingDisabledIntfHas(intf)) return mplsInfo_->mplsRoutingDisabledIntfIs(intf);
        return void(mplsInfo_->mplsRoutingDisabledIntfDel(intf));
      case 17:
        if (grStatus) grStatus->mappingTableIs(below(4) ? mappings_[below(2)] : nullptr);
        return;
      case 18:
        if (below(2)) return void(ldpStatus_->grStatusDel(L3::DEFAULT_NS));
        return ldpStatus_->grStatusIs(L3::DEFAULT_NS)->mappingTableIs(mappings_[below(2)]);
      case 19:
        // With fair dice the answers go in 1 of 8 cases, the ways in 7 of 64, and in the other 49
        // both VRFs are made sure of.
        if (below(8) == 0) return void(resolver.answers->vrfDel(L3::DEFAULT_NS));
        if (below(8) == 0) return void(resolver.ways->vrfDel(L3::DEFAULT_NS));
        resolver.answers->vrfIs(L3::DEFAULT_NS);
        resolver.ways->vrfIs(L3::DEFAULT_NS);
    }
  }

  void restart() {
    machines_.reset();
    // Up to nine changes happen while no machine listens. The new machines have to find them by
    // comparing the tables with what their predecessors wrote.
    for (uint32_t missed = below(10); missed > 0; --missed) change();
    machines_.emplace();
    // This agitator is set up before the other machines and the second one after them. Each rolls
    // its own dice on a notice, so with both in place at least one changes something in 11 of 36
    // cases.
    machines_->run<Agitator>(*this);
    machines_->run<FecConfigSm>(config_, fecs_, mplsInfo_, scheduler_);
    machines_->run<LdpMplsLibSmManager>(
        ldpStatus_,
        LabelBindings{config_->localLabelBindingTable(), config_->peerLabelBindingTable(), config_->intfIpToId()},
        shared_, scheduler_);
    machines_->run<LdpLfibNexthopSmManager>(fecs_, tables(0), tables(1), scheduler_, scheduler_, nullptr);
    machines_->run<Agitator>(*this);
  }

  // What was there before decides while LDP says nothing, or an answer is incomplete; so neither lasts.
  void settle() {
    // Without this the agitators would go on changing tables while the queued work is run.
    agitated_ = false;
    const auto grStatus = ldpStatus_->grStatusIs(L3::DEFAULT_NS);
    if (!grStatus->mappingTable()) grStatus->mappingTableIs(mappings_[0]);
    // An answer whose way is missing keeps the old vias, which expectedRecords() can't know, so
    // each missing id gets a way. A deleted VRF may stay deleted, as that has a definite result:
    // no vias.
    for (const Resolver& resolver : resolvers_)
      if (const auto vias = resolver.ways->vrf(L3::DEFAULT_NS))
        for (uint32_t id = 1; id <= 3; ++id)
          if (!vias->nexthopResolverIdViaHas({id})) vias->nexthopResolverIdViaIs({id}, someVias());
    // 60 is also the time after which requests without a FEC are withdrawn, so none from before a
    // restart is left for requests() to find.
    scheduler_->runFor(60);
    agitated_ = true;
  }
  void runSomeTasks() {
    for (uint32_t tasks = below(3); tasks > 0; --tasks) scheduler_->runNext();
  }

  std::map<FwdEqvClass, Record> records() const {
    std::map<FwdEqvClass, Record> result;
    for (const FecConfig& fec : std::as_const(*fecs_).fecConfig()) {
      Record& record = result[fec.fwdEqvClass()];
      record = {.mplsLs = setOf<Mpls::MplsDynamicLabelStack>(fec.mplsLs()),
                .viaAllIntf = setOf<FibVia>(fec.viaAllIntf()),
                .downstreamLsr = setOf<RouterId>(fec.downstreamLsr()),
                .mappedLsr = setOf<RouterId>(fec.mappedLsr()),
                .downstreamLsrMappingAvail = fec.downstreamLsrMappingAvail(),
                .metricPref = fec.metricPref()};
      for (const FibVia& via : fec.via()) record.via[via] = fec.viaRouterIdMapping(via);
    }
    return result;
  }

  std::map<FwdEqvClass, Record> expectedRecords() const {
    std::map<FwdEqvClass, Record> result;
    // Only a local label makes a FecConfig. Two stacks for one FEC share a record, and a peer's
    // label for a FEC without a local one counts for nothing.
    for (const auto& label : shared_->localLbtLabel()) result[label.fec].mplsLs.insert(label.stack);
    for (const auto& label : shared_->peerLbtLabel())
      if (const auto found = result.find(label.fec); found != result.end())
        found->second.mappedLsr.insert(label.routerId);
    const auto& mapping = *ldpStatus_->grStatus(L3::DEFAULT_NS)->mappingTable();
    for (auto& [fec, record] : result) {
      if (fec.prefix().isHost() && !resolve(resolvers_[1], fec, record)) resolve(resolvers_[0], fec, record);
      for (const FibVia& via : record.viaAllIntf) {
        if (mplsInfo_->mplsRoutingDisabledIntfHas(via.intf)) continue;
        const RouterId router = record.via[via] = {.rtrIdValue = mapping.intfIpToLdpId(via.nextHop).lsrId};
        if (router) record.downstreamLsr.insert(router);
        if (record.mappedLsr.contains(router)) record.downstreamLsrMappingAvail = true;
      }
      std::erase_if(record.mappedLsr,
                    [&downstream = record.downstreamLsr](auto& r) { return !downstream.contains(r); });
    }
    return result;
  }

  std::set<IpGenAddr> requests(int resolver) const {
    return setOf<IpGenAddr>(std::as_const(*resolvers_[resolver].questions).vrf(L3::DEFAULT_NS)->nexthop());
  }

 private:
  // Changes things from inside the notices of what the machines write.
  struct Agitator final : Kiv::StateMachine {
    explicit Agitator(World& world) {
      // The change comes while a machine is in the middle of its work, and may set off further
      // notices in which the dice are rolled again.
      const auto agitate = [&world](auto&...) {
        if (world.agitated_ && world.below(6) == 0) world.change();
      };
      watch<FecConfigMap::fecConfigAttr>(world.fecs_, agitate);
      watch<FecConfigMap::fecConfigAttr, FecConfig::viaAllIntfAttr>(world.fecs_, agitate);
      watch<FecConfigMap::fecConfigAttr, FecConfig::changeNumAttr>(world.fecs_, agitate);
      watch<Mpls::IntfIpToRouterIdMappingTable::intfIpToIdAttr>(world.config_->intfIpToId(), agitate);
      for (const Resolver& resolver : world.resolvers_)
        watch<Routing::NexthopConfig::vrfAttr, Routing::NexthopVrfConfig::nexthopAttr>(resolver.questions, agitate);
    }
    void handleInitialized() override {}
  };

  FwdEqvClass fec() {
    static const std::vector<std::string> fecs{"10.0.0.0/32", "10.0.0.0/24", "10.0.0.0/16", "10.0.0.1/32",
                                               "10.0.0.2/32", "10.0.0.3/32", "2001:db8::1"};
    return FwdEqvClass(Zonet::IpGenPrefix(any(fecs)));
  }
  IpGenAddr nextHop() { return IpGenAddr("10.0.1." + std::to_string(below(4))); }
  IntfId intf() { return IntfId("Ethernet" + std::to_string(1 + below(3))); }
  IpGenAddr::Bytes lsrId() { return {1, 1, 1, uint8_t(1 + below(3))}; }
  Routing::NexthopResolverIdVia someVias() {
    Routing::NexthopResolverIdVia vias;
    for (uint32_t left = below(4); left > 0; --left)
      vias.insert({.nextHop = nextHop(), .intf = intf(), .weight = 1 + below(2), .backup = below(6) == 0});
    return vias;
  }
  NexthopResolver tables(int resolver) const {
    const auto& [questions, answers, ways] = resolvers_[resolver];
    return {questions, answers, ways};
  }

  // Whether the resolver has a via.
  static bool resolve(const Resolver& resolver, const FwdEqvClass& fec, Record& record) {
    const auto answers = resolver.answers->vrf(L3::DEFAULT_NS);
    const auto vias = resolver.ways->vrf(L3::DEFAULT_NS);
    // Clears what a failed try of the tunnel resolver has left. An answer with an empty way sets
    // the metric but returns false; for LDP, which is tried last, that metric stands.
    record.metricPref = {};
    if (!answers || !vias) return false;
    const auto answer = answers->nexthop(fec.prefix().ipGenAddr());
    for (const auto& via : vias->nexthopResolverIdVia(answer.resolverId))
      if (!via.backup) record.viaAllIntf.insert({.nextHop = via.nextHop, .intf = via.intf, .weight = via.weight});
    record.metricPref = answer.metricPref;
    return !record.viaAllIntf.empty();
  }

  const Testbed::Router router_;  // whose agent doesn't run
  bool agitated_ = true;
  const Ptr<Zok::TaskScheduler> scheduler_ = router_.host.scheduler();
  const Ptr<Ldp::LdpStatusColl> ldpStatus_ = Lumo::make<Ldp::LdpStatusColl>();
  const Ptr<Ldp::LdpIdIntfIpMappingTable> mappings_[2]{Lumo::make<Ldp::LdpIdIntfIpMappingTable>(),
                                                       Lumo::make<Ldp::LdpIdIntfIpMappingTable>()};
  const Ptr<CommonLibMemtab::LabelBindingTable> shared_ = Lumo::make<CommonLibMemtab::LabelBindingTable>();
  const Ptr<Mpls::RoutingInfo> mplsInfo_ = Lumo::make<Mpls::RoutingInfo>();
  const Resolver resolvers_[2]{Resolver(router_), Resolver(router_, Resolver::kOverRsvp)};
  const Ptr<LfibGenConfig> config_ = Lumo::make<LfibGenConfig>();
  const Ptr<FecConfigMap> fecs_ = Lumo::make<FecConfigMap>();
  // Declared last and so destroyed first: the machines and agitators still reach the tables and
  // the dice while they go.
  std::optional<Kiv::Machines> machines_;
};

TEST(LdpSource, FecConfigsAgreeWithWhatOthersPublish) {
  size_t vias = 0;
  Testbed::forEachSeed(5, [&](std::mt19937& random) {
    World world(random);
    for (int round = 0; round < 1000; ++round) {
      // Round 0 creates the first machines, and each further hundredth round replaces them, so a
      // seed sees ten sets.
      if (round % 100 == 0) world.restart();
      for (uint32_t changes = world.below(20); changes > 0; --changes) {
        world.change();
        world.runSomeTasks();
      }
      world.settle();
      const auto expected = world.expectedRecords();
      const auto records = world.records();
      ASSERT_EQ(records.size(), expected.size()) << "round " << round;
      for (const auto& [fec, record] : records) ASSERT_EQ(record, expected.at(fec)) << fec << ", round " << round;
      std::set<IpGenAddr> addresses;
      for (const auto& [fec, record] : expected) {
        addresses.insert(fec.prefix().ipGenAddr());
        vias += record.via.size();
      }
      ASSERT_EQ(world.requests(0), addresses) << "round " << round;
      ASSERT_EQ(world.requests(1), addresses) << "round " << round;
    }
  });
  // The bound below guards against a run that compares hardly any vias; other seeds may give too
  // few to reach it.
  if (!Testbed::usualSeeds()) return;
  EXPECT_GT(vias, 1000u);
}

}  // namespace
