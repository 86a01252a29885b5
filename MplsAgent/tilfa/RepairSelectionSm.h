#pragma once
#include <algorithm>

#include "MplsAgent/tilfa/CspfResponseInputs.h"
#include "MplsAgent/tilfa/PqIdxMaps.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent::TiLfa {

// What prefix and adjacency segments have in common: when their repair is chosen, and how one is held back.
//
// A segment takes the repair of its first request that has a current answer and a repair via; the one that avoids the
// neighbour comes before the one that avoids only the link. It is chosen again at once when one of these changes.
//
// While the segment's own way is being checked for microloops, a new or changed repair is withheld; one that stands
// stays. The wait ends when an interface leaves the validation table, or the table goes.
template <class SegmentKey>
class RepairSelectionSm : public Kiv::StateMachine {
 protected:
  using Mapper = PathKeyMapper<SegmentKey>;
  using MvConfig = Cspf::MicroloopValidationConfig;

  RepairSelectionSm(CspfResponseInputs inputs, Kiv::Ptr<const Mapper> mapper,
                    const Kiv::Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap)
      : in_(std::move(inputs)),
        mapper_(std::move(mapper)),
        pathKeys_(pqIdxToPathKeyMap->pathKeys()),
        walks_(this, in_.scheduler, stringValue(in_.af) + "-withheldRepairs") {
    watch<typename Mapper::pcBySegmentAttr>(mapper_, [this](const SegmentKey& key) { handlePathConfigInfo(key); });
    watch<PathKeys::linkAttr>(pathKeys_, [this](const PathKeys::Link& link) { handlePathKey(link.value); });
    watch<PqStatus::repairViaAttr>(in_.pqStatus, [this](const PqIdxAlgoKey& key) { handleRepairVia(key); });
  }

  void handleInitialized() override {
    const auto join = [this](const Cspf::TopoId&, const Kiv::Ptr<const MvConfig>& now, auto&) {
      watch<MvConfig::intfAttr>(now, [this, config = now.get()](Zonet::IntfId intf) {
        if (!config->intfHas(intf)) reviewWithheld();
      });
      reviewWithheld();
    };
    followEach<MvConfigMemtabTable::mvConfigAttr>(in_.mvConfigMemtabTable, join);
  }

  // Chooses the segment's repair and writes it down.
  virtual void select(const SegmentKey& key) = 0;
  virtual bool isPrimaryPathIntfPresentInMvConfig(const SegmentKey& key) const = 0;
  // Each kind of segment tells of a request in its own words.
  virtual void tracePathKey(const Cspf::PathKey& pathKey) const = 0;

  void handlePathConfigInfo(const SegmentKey& key) {
    withheld_.take(key);
    select(key);
  }
  void handlePathKey(const Cspf::PathKey& pathKey) {
    tracePathKey(pathKey);
    for (const SegmentKey& key : mapper_->segmentsByPk()->values(pathKey)) handlePathConfigInfo(key);
  }
  void handleRepairVia(const PqIdxAlgoKey& key) {
    for (const Cspf::PathKey& pathKey : pathKeys_->values(key)) handlePathKey(pathKey);
  }

  // Asked by select() before it writes a repair.
  bool withholds(const SegmentKey& key) {
    if (!Kiv::getToggleState("IgpAgnosticUloop", "IgpLib.json") || !isPrimaryPathIntfPresentInMvConfig(key))
      return false;
    if (!isWithheld(key)) withheld_.insert({key});
    return true;
  }
  bool isWithheld(const SegmentKey& key) const { return withheld_.find(key); }

  static bool listsIntfOf(const MvConfig& config, const auto& vias) {
    return std::ranges::any_of(vias, [&](const Mpls::FibVia& via) { return config.intfHas(via.intf); });
  }
  bool listsIntfOfAdjacency(const MvConfig& config, Memtab::Fib::FecId fecId) const {
    const auto adjacency = in_.fecIdInfoTable->fecIdInfo(fecId);
    return adjacency && listsIntfOf(config, adjacency->via());
  }

  const CspfResponseInputs in_;
  const Kiv::Ptr<const Mapper> mapper_;

 private:
  using PathKeys = PqIdxToPathKeyMap::PathKeys;

  void reviewWithheld() {
    if (!withheld_.size()) return;
    walks_.addOnce(Kiv::SetRange<SegmentKey>(withheld_), [this](const SegmentKey& key) { handlePathConfigInfo(key); });
  }

  const Kiv::Ptr<const PathKeys> pathKeys_;
  Kiv::Collection<Kiv::SetMember<SegmentKey>> withheld_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent::TiLfa
