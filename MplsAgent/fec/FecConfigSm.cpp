#include "MplsAgent/fec/FecConfigSm.h"

#include <algorithm>

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FecLabelSet;
using Mpls::FibVia;
using Mpls::IntfIpToRouterIdMappingTable;
using Mpls::LabelBindingTable;
using Mpls::LabelBindingTableColl;
using Mpls::MplsDynamicLabelStack;
using Mpls::RouterId;

TRACE_MODULE("FecConfigSm");

static void fecChangeNumBump(FecConfig& fecConfig) {
  TRACE_HANDLER(fecConfig.fwdEqvClass());
  fecConfig.changeNumInc(1);
}

FecConfigSm::FecConfigSm(Ptr<const LfibGenConfig> config, Ptr<FecConfigMap> fecConfigMap,
                         Ptr<const Mpls::RoutingInfo> mplsRoutingInfo, Ptr<Zok::TaskScheduler> scheduler)
    : config_(std::move(config)),
      fecConfigMap_(std::move(fecConfigMap)),
      mplsRoutingInfo_(std::move(mplsRoutingInfo)),
      walks_(this, std::move(scheduler), "FecConfigSm") {
  using Map = FecConfigMap;
  watch<Map::fecConfigAttr>(fecConfigMap_, [this](const Fec& fec, const FecConfig* gone) {
    if (gone)
      for (const FibVia& via : gone->viaAllIntf()) handleViaAllIntfForVia(fec, via);
    if (const auto fecConfig = fecConfigMap_->fecConfig(fec)) handleFecConfig(*fecConfig);
  });
  watch<Map::fecConfigAttr, FecConfig::viaAllIntfAttr>(
      fecConfigMap_, [this](const Fec& fec, const FibVia& via) { handleViaAllIntfForVia(fec, via); });
  watch<Map::fecConfigAttr, FecConfig::metricPrefAttr>(fecConfigMap_,
                                                       [this](const Fec& fec) { handleMetricPref(fec); });
  watch<Mpls::RoutingInfo::mplsRoutingDisabledIntfAttr>(mplsRoutingInfo_,
                                                        [this](Zonet::IntfId intf) { handleMplsIntf(intf); });
}

void FecConfigSm::handleInitialized() {
  follow<LfibGenConfig::localLabelBindingTableAttr>(config_, [this](const Ptr<LabelBindingTable>& now, auto&) {
    using Table = LabelBindingTable;
    watch<Table::bindingAttr>(now, [this](const Fec& fec) { handleFecLocal(fec); });
    watch<Table::bindingAttr, FecLabelSet::mplsLsAttr>(
        now, [this](const Fec& fec, const MplsDynamicLabelStack& stack) { handleFecLocalLabel(fec, stack); });
    handleAllFecs();
  });
  // A binding is empty when it comes, and a peer's table has no binding then: neither is news.
  follow<LfibGenConfig::peerLabelBindingTableAttr>(config_, [this](const Ptr<LabelBindingTableColl>& now, auto&) {
    using Peers = LabelBindingTableColl;
    using Table = LabelBindingTable;
    watch<Peers::bindingTableAttr>(now, [this](const RouterId& router, const Table* gone) {
      if (gone)
        for (const FecLabelSet& binding : gone->binding()) handlePeerMplsLabel(router, binding.fec());
    });
    watch<Peers::bindingTableAttr, Table::bindingAttr>(
        now, [this](const RouterId& router, const Fec& fec, const FecLabelSet* gone) {
          if (gone) handlePeerMplsLabel(router, fec);
        });
    watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::mplsLsAttr>(
        now, [this](const RouterId& router, const Fec& fec, auto&) { handlePeerMplsLabel(router, fec); });
    handleAllFecs();
  });
  follow<LfibGenConfig::intfIpToIdAttr>(config_, [this](const Ptr<IntfIpToRouterIdMappingTable>& now, auto&) {
    using Table = IntfIpToRouterIdMappingTable;
    watch<Table::intfIpToIdAttr>(now, [this](const Zonet::IpGenAddr& nextHop) { handleLsrIntfIp(nextHop); });
    watch<Table::fibViaToIdAttr>(now, [this](const FibVia& via) { handleLsrIntfIp(via.nextHop); });
    handleIntfIpToIdTable();
  });
}

void FecConfigSm::handleIntfIpToIdTable() {
  TRACE_HANDLER();
  if (!config_->intfIpToId()) {
    if (initialized_) Lumo::fatal("config()->intfIpToId()");
    TRACE_AT(1, "intfIpToId not initialized");
    return;
  }
  initialized_ = true;
  handleAllFecs();
}

// Another table may differ from the former one in anything.
void FecConfigSm::handleAllFecs() {
  if (!initialized_) return;
  for (FecConfig& fecConfig : fecConfigMap_->fecConfig()) {
    handleFecLocal(fecConfig.fwdEqvClass());
    handleFecConfig(fecConfig);
  }
  if (const Ptr<LabelBindingTable> local = config_->localLabelBindingTable())
    for (const FecLabelSet& binding : local->binding()) handleFecLocal(binding.fec());
}

void FecConfigSm::handleFecLocal(const Fec& fec) {
  const Ptr<LabelBindingTable> local = config_->localLabelBindingTable();
  if (!initialized_ || !local) return;
  TRACE_HANDLER(fec);
  const auto binding = local->binding(fec);
  if (!binding) {
    fecConfigMap_->fecConfigDel(fec);
    return;
  }
  const auto fecConfig = fecConfigMap_->fecConfigIs(fec);
  if (fecConfig->mplsLs() != binding->mplsLs()) handleFecAllLocalLabel(*fecConfig);  // the binding went and came again
}

void FecConfigSm::handleFecLocalLabel(const Fec& fec, const MplsDynamicLabelStack& stack) {
  TRACE_HANDLER(" FEC: {}, LabelStack: {}", fec, stack);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (initialized_ && fecConfig) handleFecAllLocalLabel(*fecConfig);
}

void FecConfigSm::handleFecAllLocalLabel(FecConfig& fecConfig) {
  TRACE_HANDLER(fecConfig.fwdEqvClass());
  const Ptr<LabelBindingTable> local = config_->localLabelBindingTable();
  const auto binding = local ? local->binding(fecConfig.fwdEqvClass()) : nullptr;
  if (!binding || (fecConfig.mplsLs().empty() && !binding->mplsLss())) return;
  fecConfig.mplsLsIs(binding->mplsLs());
  fecChangeNumBump(fecConfig);
}

void FecConfigSm::handleFecConfig(FecConfig& fecConfig) {
  const Fec& fec = fecConfig.fwdEqvClass();
  TRACE_HANDLER(fec);
  if (!initialized_) return;
  handleFecAllLocalLabel(fecConfig);
  for (const FibVia& via : fecConfig.viaAllIntf()) handleViaAllIntfForVia(fec, via);
  for (const FibVia& via : fecConfig.via())
    if (!fecConfig.viaAllIntfHas(via)) handleViaAllIntfForVia(fec, via);
  handlePeerTable(fecConfig);
  calcDownstreamLsrMappingAvail(fecConfig);
}

void FecConfigSm::handleMetricPref(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (initialized_ && fecConfig) fecChangeNumBump(*fecConfig);
}

// Also when the FEC or the via has gone: it then leaves whatever it was in.
void FecConfigSm::handleViaAllIntfForVia(const Fec& fec, const FibVia& via) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  const FecConfig::Vias route = fecConfig ? fecConfig->viaAllIntf() : FecConfig::Vias();
  if (std::any_of(route.begin(), route.end(), [&](const FibVia& other) { return other.nextHop == via.nextHop; }))
    nextHopFecs_->linkIs(via.nextHop, fec);
  else
    nextHopFecs_->linkDel(via.nextHop, fec);
  if (!fecConfig) return;
  if (fecConfig->viaAllIntfHas(via) && !mplsRoutingInfo_->mplsRoutingDisabledIntfHas(via.intf))
    handleViaAdd(*fecConfig, via);
  else if (fecConfig->viaHas(via))
    handleViaDel(*fecConfig, via);
}

void FecConfigSm::handleViaAdd(FecConfig& fecConfig, const FibVia& via) {
  TRACE_HANDLER("FEC:{}, FibVia: {}", fecConfig.fwdEqvClass(), via);
  const Ptr<IntfIpToRouterIdMappingTable> table = config_->intfIpToId();
  const RouterId router = table ? table->routerIdFromVia(via) : RouterId{};
  const RouterId before = fecConfig.viaRouterIdMapping(via);
  if (router) TRACE_DECISION("Adding FibVia: {} ---> {}", via, router);
  if (before && before != router) TRACE_DECISION("Removing dsRtrId: {}", before);
  fecConfig.viaIs(via, router);
  calcDownstreamLsrMappingAvail(fecConfig);
  fecChangeNumBump(fecConfig);
}

void FecConfigSm::handleViaDel(FecConfig& fecConfig, const FibVia& via) {
  TRACE_HANDLER(" FEC:{}, FibVia: {}", fecConfig.fwdEqvClass(), via);
  if (const RouterId before = fecConfig.viaRouterIdMapping(via)) TRACE_DECISION("Removing dsRtrId: {}", before);
  fecConfig.viaDel(via);
  calcDownstreamLsrMappingAvail(fecConfig);
  fecChangeNumBump(fecConfig);
}

void FecConfigSm::handleMplsIntf(Zonet::IntfId intf) {
  TRACE_HANDLER(intf);
  walks_.add(fecConfigMap_->fecConfig(), [intf, this](const FecConfig& fecConfig) {
    for (const FibVia& via : fecConfig.viaAllIntf())
      if (via.intf == intf) handleViaAllIntfForVia(fecConfig.fwdEqvClass(), via);
  });
}

void FecConfigSm::handleLsrIntfIp(const Zonet::IpGenAddr& address) {
  TRACE_HANDLER(address);
  walks_.add(nextHopFecs_->values(address), [address, this](const Fec& fec) {
    const auto fecConfig = fecConfigMap_->fecConfig(fec);
    if (!fecConfig) return;
    for (const FibVia& via : fecConfig->via())
      if (via.nextHop == address) handleViaAllIntfForVia(fec, via);
  });
}

void FecConfigSm::handlePeerMplsLabel(const RouterId& router, const Fec& fec) {
  if (const auto fecConfig = fecConfigMap_->fecConfig(fec)) handlePeerMplsLabel(router, *fecConfig);
}

void FecConfigSm::handlePeerMplsLabel(const RouterId& router, FecConfig& fecConfig) {
  const Fec& fec = fecConfig.fwdEqvClass();
  TRACE_HANDLER("rtrId: {}, FEC: {}", router, fec);
  const Ptr<LabelBindingTableColl> peers = config_->peerLabelBindingTable();
  const auto table = peers ? peers->bindingTable(router) : nullptr;
  const auto binding = table ? table->binding(fec) : nullptr;
  const bool bound = binding && binding->mplsLss();
  if (bound == fecConfig.mappedLsrHas(router)) return;
  if (bound)
    fecConfig.mappedLsrIs(router);
  else
    fecConfig.mappedLsrDel(router);
  if (!calcDownstreamLsrMappingAvail(fecConfig)) fecChangeNumBump(fecConfig);
}

void FecConfigSm::handlePeerTable(FecConfig& fecConfig) {
  TRACE_HANDLER(fecConfig.fwdEqvClass());
  for (const RouterId& router : fecConfig.mappedLsr()) handlePeerMplsLabel(router, fecConfig);
  const Ptr<LabelBindingTableColl> peers = config_->peerLabelBindingTable();
  if (!peers) return;
  for (const LabelBindingTable& table : peers->bindingTable()) handlePeerMplsLabel(table.routerId(), fecConfig);
}

// Returns whether it has changed, and then has taken the step of the change number.
bool FecConfigSm::calcDownstreamLsrMappingAvail(FecConfig& fecConfig) {
  TRACE_HANDLER(fecConfig.fwdEqvClass());
  const bool avail = fecConfig.downstreamLsrMapped();
  TRACE_DECISION("downstreamLsrMappingAvail: {}", avail);
  if (avail == fecConfig.downstreamLsrMappingAvail()) return false;
  fecConfig.downstreamLsrMappingAvailIs(avail);
  fecChangeNumBump(fecConfig);
  return true;
}

}  // namespace MplsAgent
