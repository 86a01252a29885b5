#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/FecIdInfoTable.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Takes the place of FecConfigSm for a label source whose vias are kept in a FecIdInfo for each FIB adjacency, not in
// each FecConfig (see FibSm.h). It keeps
// - a FecConfig, with the labels, for each local binding. The machine doesn't raise changeNum when the labels
//   change, since LfibGenFecIdInfoSm watches the labels themselves;
// - in each FecIdInfo, `via`: the vias on whose interfaces MPLS is on.
// Both stay when the machine ends.
class FecConfigCreationSm final : public Kiv::StateMachine {
 public:
  FecConfigCreationSm(Ptr<const Mpls::LabelBindingTable> localLabelBindingTable, Ptr<FecConfigMap> fecConfigMap,
                      Ptr<FecIdInfoTable> fecIdInfoTable, Ptr<const Mpls::RoutingInfo> mplsRoutingInfo,
                      Ptr<Zok::TaskScheduler> scheduler);

 private:
  using Fec = Mpls::FwdEqvClass;

  void handleInitialized() override;
  void handleLlbtBinding(const Fec& fec);
  void handleFecIdInfo(Memtab::Fib::FecId fecId);
  void handleMplsIntf();

  const Ptr<const Mpls::LabelBindingTable> localLabelBindingTable_;
  const Ptr<FecConfigMap> fecConfigMap_;
  const Ptr<FecIdInfoTable> fecIdInfoTable_;
  const Ptr<const Mpls::RoutingInfo> mplsRoutingInfo_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
