#pragma once
#include "MplsAgent/state/LfibInstance.h"
#include "MplsAgent/state/LfibMemtabInput.h"
#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "MplsAgent/state/LfibSplit.h"

namespace MplsAgent {

// What the agent holds from its creation to its end, and the folders share: the label sources that are switched on, and
// where their LFIBs meet. It is never mounted.
class Status final : public Kiv::Entity {
 public:
  explicit Status(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  // An entry is there exactly while its label source is on. The root alone adds and removes them.
  KIV_ENTRIES(LfibInstance, lfibColl)

 public:
  const Kiv::Ptr<LfibMemtabInput>& lfibMemtabInput() const { return lfibMemtabInput_; }

  // What leads to what in the merged LFIB. The split keeps the first two, the merge of the hardware's status the third;
  // each reads the other's.
  const Kiv::Ptr<LfibViaSetKeyRouteKeyInfoColl> lfibViaSetKeyRouteKeyInfoColl =
      Lumo::make<LfibViaSetKeyRouteKeyInfoColl>("lvskrkic");
  const Kiv::Ptr<LfibViaSetKeyViaKeyInfoColl> lfibViaSetKeyViaKeyInfoColl =
      Lumo::make<LfibViaSetKeyViaKeyInfoColl>("lvskvkic");
  const Kiv::Ptr<LfibRouteKeyViaSetKeyViaKeyMap> lfibRouteKeyMcastViaSetKeyDecapViaKeyMap =
      Lumo::make<LfibRouteKeyViaSetKeyViaKeyMap>();

 private:
  const Kiv::Ptr<LfibMemtabInput> lfibMemtabInput_ = Lumo::make<LfibMemtabInput>("lfibMemtabInput");
};

}  // namespace MplsAgent
