/*
 * Keeps the map from VRF names to numbers in step with the status: the entries present at the
 * start and later changes both go through handleVrfId().
 */
#include "platform/routing/VrfIdMap.h"

namespace Vrf::VrfIdMap {

ReverseMapper::ReverseMapper(Kiv::Ptr<const Status> status, Kiv::Ptr<NameToIdMap> nameToIdMap)
    : status_(std::move(status)), nameToIdMap_(std::move(nameToIdMap)) {
  watch<Status::vrfIdToNameAttr>(status_, [this](const VrfId& id, const VrfEntry* before) { handleVrfId(id, before); });
}

void ReverseMapper::handleInitialized() {
  for (const VrfEntry& entry : status_->vrfIdToName()) handleVrfId(entry.vrfId, nullptr);
}

void ReverseMapper::handleVrfId(const VrfId& id, const VrfEntry* before) {
  if (before && ids_->linkDel(before->vrfName, id) && nameToIdMap_->nameToId(before->vrfName) == id) {
    // Unlinking comes first, so the number that goes cannot be picked again. If 5 and 7 are both
    // "red" and 7 goes, "red" becomes 5.
    if (const auto others = ids_->values(before->vrfName); others.size())
      nameToIdMap_->nameToIdIs(before->vrfName, *others.begin());
    else
      nameToIdMap_->nameToIdDel(before->vrfName);
  }
  if (const auto now = status_->vrfIdToNameFind(id)) {
    ids_->linkIs(now->vrfName, id);
    nameToIdMap_->nameToIdIs(now->vrfName, id);
  }
}

}  // namespace Vrf::VrfIdMap
