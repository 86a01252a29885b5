#pragma once
#include "platform/kiv/Kiv.h"
#include "platform/kiv/Relation.h"
#include "platform/memtab/Table.h"
#include "platform/routing/VrfId.h"
#include "platform/routing/VrfName.h"

// The configuration knows VRFs by name, tables in shared memory by number.
namespace Vrf::VrfIdMap {

struct VrfEntry {
  VrfId vrfId;
  L3::VrfName vrfName;
  KIV_FIELDS(Vrf::VrfIdMap::VrfEntry, vrfId, vrfName)
  const VrfId& key() const { return vrfId; }
};

// "vrf/vrfIdMapStatus"
class Status final : public Kiv::Entity {
  KIV_TABLE(VrfEntry, vrfIdToName)
};

class NameToIdMap final : public Kiv::Entity {
  KIV_MAP(L3::VrfName, VrfId, nameToId)
};

// Derives the NameToIdMap from the status. While a VRF has several numbers, the map has the latest; if that one goes,
// any of the others.
class ReverseMapper final : public Kiv::StateMachine {
 public:
  ReverseMapper(Kiv::Ptr<const Status> status, Kiv::Ptr<NameToIdMap> nameToIdMap);

 private:
  void handleInitialized() override;
  void handleVrfId(const VrfId& id, const VrfEntry* before);

  const Kiv::Ptr<const Status> status_;
  const Kiv::Ptr<NameToIdMap> nameToIdMap_;
  const Kiv::Ptr<Kiv::Relation<L3::VrfName, VrfId>> ids_ = Lumo::make<Kiv::Relation<L3::VrfName, VrfId>>("ids");
};

}  // namespace Vrf::VrfIdMap
