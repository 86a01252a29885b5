#include "MplsAgent/fec/FecConfigCreationSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

using Memtab::Fib::FecId;
using Mpls::FecLabelSet;
using Mpls::LabelBindingTable;

TRACE_MODULE("FecConfigSm");

FecConfigCreationSm::FecConfigCreationSm(Ptr<const LabelBindingTable> localLabelBindingTable,
                                         Ptr<FecConfigMap> fecConfigMap, Ptr<FecIdInfoTable> fecIdInfoTable,
                                         Ptr<const Mpls::RoutingInfo> mplsRoutingInfo,
                                         Ptr<Zok::TaskScheduler> scheduler)
    : localLabelBindingTable_(std::move(localLabelBindingTable)),
      fecConfigMap_(std::move(fecConfigMap)),
      fecIdInfoTable_(std::move(fecIdInfoTable)),
      mplsRoutingInfo_(std::move(mplsRoutingInfo)),
      walks_(this, std::move(scheduler), "FecConfigCreationSm") {
  watch<LabelBindingTable::bindingAttr>(localLabelBindingTable_, [this](const Fec& fec) { handleLlbtBinding(fec); });
  watch<LabelBindingTable::bindingAttr, FecLabelSet::mplsLsAttr>(
      localLabelBindingTable_, [this](const Fec& fec, auto&) { handleLlbtBinding(fec); });
  const auto handleRecord = [this](const FecId& fecId) { handleFecIdInfo(fecId); };
  watch<FecIdInfoTable::fecIdInfoAttr>(fecIdInfoTable_, handleRecord);
  watch<FecIdInfoTable::fecIdInfoAttr, FecIdInfo::viaAllIntfChangeNumAttr>(fecIdInfoTable_, handleRecord);
  watch<Mpls::RoutingInfo::mplsRoutingDisabledIntfAttr>(mplsRoutingInfo_, [this](Zonet::IntfId) { handleMplsIntf(); });
}

void FecConfigCreationSm::handleInitialized() {
  walks_.add(fecConfigMap_->fecConfig(), [this](const FecConfig& found) { handleLlbtBinding(found.fwdEqvClass()); });
  walks_.add(localLabelBindingTable_->binding(), [this](const FecLabelSet& found) { handleLlbtBinding(found.fec()); });
  handleMplsIntf();
}

void FecConfigCreationSm::handleLlbtBinding(const Fec& fec) {
  if (const auto binding = localLabelBindingTable_->binding(fec)) {
    TRACE_DECISION("adding fecConfig for fec: {}", fec);
    fecConfigMap_->fecConfigIs(fec)->mplsLsIs(binding->mplsLs());
  } else {
    TRACE_DECISION("removing fecConfig for fec: {}", fec);
    fecConfigMap_->fecConfigDel(fec);
  }
}

void FecConfigCreationSm::handleFecIdInfo(FecId fecId) {
  const auto info = fecIdInfoTable_->fecIdInfo(fecId);
  if (!info) return;
  TRACE_DECISION("processing fecId: {}", fecId);
  FecIdInfo::Vias vias;
  for (const Mpls::FibVia& via : info->viaAllIntf())
    if (!mplsRoutingInfo_->mplsRoutingDisabledIntfHas(via.intf))
      vias.insert(via);
    else
      TRACE_DECISION("fecId: {}, MPLS is off on {}", fecId, via.intf);
  info->viaIs(std::move(vias));
  info->viaChangeNumInc(1);
}

void FecConfigCreationSm::handleMplsIntf() {
  walks_.addOnce(fecIdInfoTable_->fecIdInfo(), [this](const FecIdInfo& info) { handleFecIdInfo(info.fecId()); });
}

}  // namespace MplsAgent
