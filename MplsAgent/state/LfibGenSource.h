#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/FecIdInfoTable.h"
#include "MplsAgent/state/LfibGenConfig.h"
#include "platform/kiv/Machines.h"

namespace MplsAgent {

// A label source whose routes this agent makes from label bindings: what they are made from, and the machines that make
// them, in the order in which the agent sets them up.
class LfibGenSource final : public Kiv::Entity {
 public:
  explicit LfibGenSource(Mpls::LFib::Source source);

  KIV_KEY(Mpls::LFib::Source, source)

 public:
  const Ptr<LfibGenConfig>& lfibGenConfig() const { return lfibGenConfig_; }
  const Ptr<FecConfigMap>& fecConfigMap() const { return fecConfigMap_; }
  // Empty unless the next hops come from the FIB.
  const Ptr<FecIdInfoTable>& fecIdInfoTable() const { return fecIdInfoTable_; }
  Kiv::Machines machines;

 private:
  const Ptr<LfibGenConfig> lfibGenConfig_ = Lumo::make<LfibGenConfig>();
  const Ptr<FecConfigMap> fecConfigMap_ = Lumo::make<FecConfigMap>();
  const Ptr<FecIdInfoTable> fecIdInfoTable_ = Lumo::make<FecIdInfoTable>();
};

// The LfibGenSource of each such label source that is switched on.
class LfibGenSourceColl final : public Kiv::Entity {
 public:
  explicit LfibGenSourceColl(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_ENTRIES(LfibGenSource, lfibGen)
};

}  // namespace MplsAgent
