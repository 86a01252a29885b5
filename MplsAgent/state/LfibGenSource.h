#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/LfibGenConfig.h"

namespace MplsAgent {

// A label source whose routes this agent makes from label bindings: what they are made from, and the machines that make
// them.
//
// Each machine sits in a public slot, in the order in which the root sets them up: whoever finds next hops, then
// whoever keeps the FECs, then the generator of the routes. The machines' types are only named here; the source file
// includes them, since they end with the bundle, in the same order.
class LfibGenSource final : public Kiv::Entity {
 public:
  explicit LfibGenSource(Mpls::LFib::Source source);

  KIV_KEY(Mpls::LFib::Source, source)

 public:
  const Kiv::Ptr<LfibGenConfig>& lfibGenConfig() const { return lfibGenConfig_; }
  const Kiv::Ptr<FecConfigMap>& fecConfigMap() const { return fecConfigMap_; }

 private:
  const Kiv::Ptr<LfibGenConfig> lfibGenConfig_ = Lumo::make<LfibGenConfig>();
  const Kiv::Ptr<FecConfigMap> fecConfigMap_ = Lumo::make<FecConfigMap>();
};

// The bundles of the label sources that are switched on.
class LfibGenSourceColl final : public Kiv::Entity {
 public:
  explicit LfibGenSourceColl(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_ENTRIES(LfibGenSource, lfibGen)
};

}  // namespace MplsAgent
