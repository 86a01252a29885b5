#pragma once
#include "MplsAgent/state/LfibInstance.h"
#include "MplsAgent/state/LfibMemtabInput.h"
#include "MplsAgent/state/LfibRouteKeyViaSetKeyViaKeyMap.h"
#include "MplsAgent/state/LfibSplit.h"

// The records that the folders hand each other. They know only the platform, and nothing in them reacts: the machines
// of one folder write a record, those of the next watch it. Along the road of a label:
//
//   LfibGenTraits    what each label source is made of, a row each
//   LabelBindings    a protocol's labels                    sources/, sr/ ─► fec/, lfibgen/
//   SrContext        what is shared for each IGP            sr/ ─► agent/, tilfa/, gr/
//   LfibGenSource    a source's bundle and its FecConfigs   fec/ ─► lfibgen/
//   RepairStatus     repair paths and their labels          tilfa/ ─► lfibgen/, sr/
//   LfibMemtabInput  the LFIB of each source                lfibgen/ and others ─► merge/
//   LfibSplit        what leads to what, and where it goes  split/ ─► hwstatus/
//   MplsGrState      how far a switchover has come          gr/ ─► agent/, split/
namespace MplsAgent {

// What the agent holds from its creation to its end, and the folders share: the label sources that are switched on,
// where their LFIBs are merged, and the outputs. It is never mounted.
class Status final : public Kiv::Entity {
 public:
  explicit Status(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  // The label sources that are on, without those of adjacency segments and of segment-routing policies. Only
  // LabelSources adds and removes them.
  KIV_ENTRIES(LfibInstance, lfibColl)
  // Null until Agent has mounted the outputs.
  KIV_VALUE(Ptr<const LfibOutput>, lfibOutput)

 public:
  const Ptr<LfibMemtabInput>& lfibMemtabInput() const { return lfibMemtabInput_; }
  // What leads to what in the merged LFIB. The split keeps the first two, the merge of the hardware's status the third.
  const Ptr<LfibViaSetKeyRouteKeyInfoColl>& lfibViaSetKeyRouteKeyInfoColl() const { return viaSetRoutes_; }
  const Ptr<LfibViaSetKeyViaKeyInfoColl>& lfibViaSetKeyViaKeyInfoColl() const { return viaSetVias_; }
  const Ptr<LfibRouteKeyViaSetKeyViaKeyMap>& lfibRouteKeyMcastViaSetKeyDecapViaKeyMap() const { return decapVias_; }

 private:
  const Ptr<LfibMemtabInput> lfibMemtabInput_ = Lumo::make<LfibMemtabInput>("lfibMemtabInput");
  const Ptr<LfibViaSetKeyRouteKeyInfoColl> viaSetRoutes_ = Lumo::make<LfibViaSetKeyRouteKeyInfoColl>("lvskrkic");
  const Ptr<LfibViaSetKeyViaKeyInfoColl> viaSetVias_ = Lumo::make<LfibViaSetKeyViaKeyInfoColl>("lvskvkic");
  const Ptr<LfibRouteKeyViaSetKeyViaKeyMap> decapVias_ = Lumo::make<LfibRouteKeyViaSetKeyViaKeyMap>();
};

}  // namespace MplsAgent
