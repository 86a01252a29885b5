#include "MplsAgent/fec/EntropyLabelSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::ExtraForwardingInfo;
using Mpls::FecLabelSet;
using Mpls::LabelBindingTable;
using Mpls::LabelBindingTableColl;
using Mpls::RouterId;

TRACE_MODULE("EntropyLabelSm");

EntropyLabelSm::EntropyLabelSm(Ptr<const FecConfigMap> fecConfigMap,
                               Ptr<const LabelBindingTableColl> peerLabelBindingTables,
                               Ptr<ExtraForwardingInfo> extraForwardingInfo)
    : fecConfigMap_(std::move(fecConfigMap)),
      peerLabelBindingTables_(std::move(peerLabelBindingTables)),
      extraForwardingInfo_(std::move(extraForwardingInfo)) {
  using Map = FecConfigMap;
  using Peers = LabelBindingTableColl;
  using Table = LabelBindingTable;
  const auto process = [this](const Fec& fec, auto&...) { processEntropyLabel(fec); };
  watch<Map::fecConfigAttr, FecConfig::downstreamLsrAttr>(fecConfigMap_, process);
  watch<Map::fecConfigAttr, FecConfig::mappedLsrAttr>(fecConfigMap_, process);
  watch<Map::fecConfigAttr, FecConfig::downstreamLsrMappingAvailAttr>(fecConfigMap_, process);
  watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::useEntropyLabelAttr>(
      peerLabelBindingTables_, [this](const RouterId&, const Fec& fec) { processEntropyLabel(fec); });
  // A new FecConfig may have got its routers before FecForwardingInfoSm made the FEC's entry: so read it again now.
  watch<Map::fecConfigAttr>(fecConfigMap_, process);
  watch<Peers::bindingTableAttr>(peerLabelBindingTables_, [this](const RouterId&, const Table* gone) {
    if (gone)
      for (const FecLabelSet& binding : gone->binding()) processEntropyLabel(binding.fec());
  });
  watch<Peers::bindingTableAttr, Table::bindingAttr>(peerLabelBindingTables_,
                                                     [this](const RouterId&, const Fec& fec, const FecLabelSet* gone) {
                                                       if (gone) processEntropyLabel(fec);
                                                     });
}

void EntropyLabelSm::handleInitialized() {
  TRACE_HANDLER();
  for (const FecConfig& fecConfig : fecConfigMap_->fecConfig()) processEntropyLabel(fecConfig.fwdEqvClass());
}

void EntropyLabelSm::processEntropyLabel(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto entry = extraForwardingInfo_->fecForwardingInfo(fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!entry || !fecConfig) return;
  const bool result = downstreamElc(*fecConfig);
  TRACE_DECISION("downstreamElc for {} is {}", fec, result);
  entry->downstreamElcIs(result);
}

// When a peer's binding is removed, this machine hears of it before FecConfigSm. Until that has removed the peer from
// mappedLsr, the peer counts as one that takes no entropy label.
bool EntropyLabelSm::downstreamElc(const FecConfig& fecConfig) const {
  if (!fecConfig.downstreamLsrMappingAvail()) return false;
  for (const RouterId& router : fecConfig.downstreamLsr()) {
    if (!fecConfig.mappedLsrHas(router)) continue;
    const auto table = peerLabelBindingTables_->bindingTable(router);
    const auto binding = table ? table->binding(fecConfig.fwdEqvClass()) : nullptr;
    if (!table)
      TRACE_AT(1, "Missing LabelBindingTable for {}", router);
    else if (!binding)
      TRACE_AT(1, "Missing FecLabelSet for {}, {}", router, fecConfig.fwdEqvClass());
    if (!binding || !binding->useEntropyLabel()) return false;
  }
  return true;
}

}  // namespace MplsAgent
