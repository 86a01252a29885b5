#pragma once
#include <algorithm>

#include "MplsAgent/tilfa/CspfResponseInputs.h"
#include "MplsAgent/tilfa/PqIdxMaps.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent::TiLfa {

// What prefix and adjacency segments have in common: when their repair is chosen, and when it is withheld.
//
// A segment takes the repair of its first request that has a current answer and a repair via; the one that avoids the
// neighbour comes before the one that avoids only the link. The repair is chosen again when the segment's requests or
// the repair via change, and when PqInfoReverseMapper has reviewed a new answer.
//
// While the interface of the segment's next hop is in the IGP's MicroloopValidationConfig, a new or changed repair is
// withheld, and an unchanged one stays. The withheld ones are looked at again when an interface leaves that table, and
// when the table comes or goes.
template <class SegmentKey>
class RepairSelectionSm : public Kiv::StateMachine {
 protected:
  using Mapper = PathKeyMapper<SegmentKey>;
  using MvConfig = Cspf::MicroloopValidationConfig;

  RepairSelectionSm(CspfResponseInputs inputs, Ptr<const Mapper> mapper,
                    const Ptr<const PqIdxToPathKeyMap>& pqIdxToPathKeyMap);
  void handleInitialized() override;

  // Chooses the segment's repair and writes it down.
  virtual void select(const SegmentKey& key) = 0;
  virtual bool isPrimaryPathIntfPresentInMvConfig(const SegmentKey& key) const = 0;
  // The trace has another text for each kind of segment.
  virtual void tracePathKey(const Cspf::PathKey& pathKey) const = 0;

  void handlePathConfigInfo(const SegmentKey& key);
  // Called by select() before it writes a repair. When true, the segment is in withheld_ and gets no repair for now.
  bool withholds(const SegmentKey& key);
  bool isWithheld(const SegmentKey& key) const { return withheld_.find(key); }

  static bool listsIntfOf(const MvConfig& config, const auto& vias) {
    return std::ranges::any_of(vias, [&](const Mpls::FibVia& via) { return config.intfHas(via.intf); });
  }
  bool listsIntfOfAdjacency(const MvConfig& config, Memtab::Fib::FecId fecId) const;

  const CspfResponseInputs in_;
  const Ptr<const Mapper> mapper_;

 private:
  using PathKeys = PqIdxToPathKeyMap::PathKeys;

  void handlePathKey(const Cspf::PathKey& pathKey);
  void handleRepairVia(const PqIdxAlgoKey& key);
  void reviewWithheld();

  const Ptr<const PathKeys> pathKeys_;
  Kiv::Set<SegmentKey> withheld_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent::TiLfa
