#include "MplsAgent/fec/FecConfigSm.h"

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

static bool binds(const LabelBindingTable& table, const Mpls::FwdEqvClass& fec) {
  const auto binding = table.binding(fec);
  return binding && binding->mplsLss();
}

FecConfigSm::FecConfigSm(Ptr<const LfibGenConfig> config, Ptr<FecConfigMap> fecConfigMap,
                         Ptr<const Mpls::RoutingInfo> mplsRoutingInfo, const Ptr<Zok::TaskScheduler>& scheduler)
    : config_(std::move(config)),
      fecConfigMap_(std::move(fecConfigMap)),
      mplsRoutingInfo_(std::move(mplsRoutingInfo)),
      requiredFlag_(lfibGenTraits(fecConfigMap_->source()).requiredFlag.flag),
      walks_(this, scheduler, "FecConfigSm"),
      changedNextHops_(this, scheduler, "FecConfigSm-nextHops", nextHopFecs_,
                       [this](const Zonet::IpGenAddr& address, const Fec& fec) { remapVias(address, fec); }) {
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
  follow<LfibGenConfig::localLabelBindingTableAttr>(config_, [this](const auto& now, auto&) { followLocalTable(now); });
  follow<LfibGenConfig::peerLabelBindingTableAttr>(config_, [this](const auto& now, auto&) { followPeerTables(now); });
  follow<LfibGenConfig::intfIpToIdAttr>(config_, [this](const Ptr<IntfIpToRouterIdMappingTable>& now, auto&) {
    using Table = IntfIpToRouterIdMappingTable;
    watch<Table::intfIpToIdAttr>(now, [this](const Zonet::IpGenAddr& nextHop) { handleLsrIntfIp(nextHop); });
    watch<Table::fibViaToIdAttr>(now, [this](const FibVia& via) { handleLsrIntfIp(via.nextHop); });
    handleIntfIpToIdTable();
  });
}

void FecConfigSm::followLocalTable(const Ptr<LabelBindingTable>& table) {
  using Table = LabelBindingTable;
  const auto handle = [this](const Fec& fec) { handleFecLocal(fec); };
  watch<Table::bindingAttr>(table, handle);
  if (requiredFlag_) watch<Table::bindingAttr, FecLabelSet::fecLabelSetFlagsAttr>(table, handle);
  watch<Table::bindingAttr, FecLabelSet::mplsLsAttr>(
      table, [this](const Fec& fec, const MplsDynamicLabelStack& stack) { handleFecLocalLabel(fec, stack); });
  handleAllFecs();
}

// Of tables and bindings as such, only the removed ones matter: a new table has no bindings yet, and a new binding has
// no label. The label arrives as a change of mplsLs.
void FecConfigSm::followPeerTables(const Ptr<LabelBindingTableColl>& peers) {
  using Peers = LabelBindingTableColl;
  using Table = LabelBindingTable;
  watch<Peers::bindingTableAttr>(peers, [this](const RouterId& router, const Table* gone) {
    if (gone)
      for (const FecLabelSet& binding : gone->binding()) handlePeerMplsLabel(router, binding.fec());
  });
  watch<Peers::bindingTableAttr, Table::bindingAttr>(
      peers, [this](const RouterId& router, const Fec& fec, const FecLabelSet* gone) {
        if (gone) handlePeerMplsLabel(router, fec);
      });
  watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::mplsLsAttr>(
      peers, [this](const RouterId& router, const Fec& fec, auto&) { handlePeerMplsLabel(router, fec); });
  if (requiredFlag_ && peers)
    for (const Table& table : peers->bindingTable())
      walks_.add(table.binding(), [this, router = table.routerId()](const FecLabelSet& binding) {
        handlePeerMplsLabel(router, binding.fec());
      });
  handleAllFecs();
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

// Called when one of the tables in config_ has been exchanged: the new one may differ from the former for any FEC.
void FecConfigSm::handleAllFecs() {
  if (!initialized_) return;
  walks_.addOnce(fecConfigMap_->fecConfig(), [this](const FecConfig& met) {
    handleFecLocal(met.fwdEqvClass());
    if (const auto fecConfig = fecConfigMap_->fecConfig(met.fwdEqvClass())) handleFecConfig(*fecConfig);
  });
  if (const Ptr<LabelBindingTable> local = config_->localLabelBindingTable())
    walks_.addOnce(local->binding(), [this](const FecLabelSet& binding) { handleFecLocal(binding.fec()); });
}

void FecConfigSm::handleFecLocal(const Fec& fec) {
  const Ptr<LabelBindingTable> local = config_->localLabelBindingTable();
  if (!initialized_ || !local) return;
  const auto binding = local->binding(fec);
  const bool wanted = binding && isWanted(*binding);
  if (!wanted && !fecConfigMap_->fecConfigHas(fec)) return;
  TRACE_HANDLER(fec);
  if (!wanted) {
    fecConfigMap_->fecConfigDel(fec);
    return;
  }
  const auto fecConfig = fecConfigMap_->fecConfigIs(fec);
  // When the local binding table is exchanged, the labels may differ without a notice of mplsLs.
  if (fecConfig->mplsLs() != binding->mplsLs()) handleFecAllLocalLabel(*fecConfig);
}

bool FecConfigSm::isWanted(const FecLabelSet& binding) const {
  if (!requiredFlag_ || binding.fecLabelSetFlags().*requiredFlag_) return true;
  const Ptr<LabelBindingTableColl>& peers = config_->peerLabelBindingTable();
  if (!peers || !boundByPeers_.mayHave(binding.fec())) return false;
  for (const LabelBindingTable& table : peers->bindingTable())
    if (binds(table, binding.fec())) return true;
  return false;
}

void FecConfigSm::handleFecLocalLabel(const Fec& fec, const MplsDynamicLabelStack& stack) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!initialized_ || !fecConfig) return;
  TRACE_HANDLER(" FEC: {}, LabelStack: {}", fec, stack);
  handleFecAllLocalLabel(*fecConfig);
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

// Also called when the FEC or the via has been removed: then it removes the link in nextHopFecs_, and the via from
// `via`.
void FecConfigSm::handleViaAllIntfForVia(const Fec& fec, const FibVia& via) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (fecConfig && fecConfig->viaAllIntfLeadsTo(via.nextHop))
    nextHopFecs_->linkIs(via.nextHop, fec);
  else
    nextHopFecs_->linkDel(via.nextHop, fec);
  if (!fecConfig) return;
  const bool mplsOff = mplsRoutingInfo_->mplsRoutingDisabledIntfHas(via.intf);
  if (mplsOff) TRACE_DECISION("FEC:{}, MPLS is off on {}", fec, via.intf);
  if (fecConfig->viaAllIntfHas(via) && !mplsOff)
    handleViaAdd(*fecConfig, via);
  else if (fecConfig->viaHas(via))
    handleViaDel(*fecConfig, via);
}

RouterId FecConfigSm::routerBehind(const FibVia& via) const {
  const Ptr<IntfIpToRouterIdMappingTable>& table = config_->intfIpToId();
  return table ? table->routerIdFromVia(via) : RouterId{};
}

void FecConfigSm::handleViaAdd(FecConfig& fecConfig, const FibVia& via) {
  TRACE_HANDLER("FEC:{}, FibVia: {}", fecConfig.fwdEqvClass(), via);
  const RouterId router = routerBehind(via);
  const RouterId before = fecConfig.viaRouterIdMapping(via);
  if (!router && fecConfig.repairTunnel()) {  // TI-LFA's tunnel carries the packets until the FEC's new route comes
    TRACE_DECISION("FEC protected");
    if (before) fecConfig.keepsLostRouterIs(true);
    return fecConfig.viaIs(via, before);
  }
  if (router) {
    TRACE_DECISION("Adding FibVia: {} ---> {}", via, router);
    fecConfig.keepsLostRouterIs(false);
  }
  if (before && before != router) TRACE_DECISION("Removing dsRtrId: {}", before);
  fecConfig.viaIs(via, router);
  updateMappedLsr(router, fecConfig);
  if (before != router) updateMappedLsr(before, fecConfig);
  calcDownstreamLsrMappingAvail(fecConfig);
  fecChangeNumBump(fecConfig);
}

void FecConfigSm::handleViaDel(FecConfig& fecConfig, const FibVia& via) {
  TRACE_HANDLER(" FEC:{}, FibVia: {}", fecConfig.fwdEqvClass(), via);
  const RouterId before = fecConfig.viaRouterIdMapping(via);
  if (before) TRACE_DECISION("Removing dsRtrId: {}", before);
  fecConfig.viaDel(via);
  updateMappedLsr(before, fecConfig);
  calcDownstreamLsrMappingAvail(fecConfig);
  fecChangeNumBump(fecConfig);
}

// The walk checks the vias on all interfaces, not only on `intf`. So one walk serves all interfaces that change before
// it begins.
void FecConfigSm::handleMplsIntf(Zonet::IntfId intf) {
  TRACE_HANDLER(intf);
  walks_.addOnce(fecConfigMap_->fecConfig(), [this](const FecConfig& fecConfig) {
    for (const FibVia& via : fecConfig.viaAllIntf())
      if (fecConfig.viaHas(via) == mplsRoutingInfo_->mplsRoutingDisabledIntfHas(via.intf))
        handleViaAllIntfForVia(fecConfig.fwdEqvClass(), via);
  });
}

void FecConfigSm::handleLsrIntfIp(const Zonet::IpGenAddr& address) {
  TRACE_HANDLER(address);
  changedNextHops_.add(address);
}

void FecConfigSm::remapVias(const Zonet::IpGenAddr& address, const Fec& fec) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!fecConfig) return;
  for (const FibVia& via : fecConfig->via())
    if (via.nextHop == address) handleViaAllIntfForVia(fec, via);
}

void FecConfigSm::handlePeerMplsLabel(const RouterId& router, const Fec& fec) {
  if (requiredFlag_) {
    boundByPeers_.add(fec);
    const Ptr<LabelBindingTable>& local = config_->localLabelBindingTable();
    if (local && local->bindingHas(fec) && peerBinds(router, fec) != fecConfigMap_->fecConfigHas(fec))
      handleFecLocal(fec);
  }
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!fecConfig) return;
  TRACE_HANDLER("rtrId: {}, FEC: {}", router, fec);
  if (!updateMappedLsr(router, *fecConfig)) return;
  if (!fecConfig->downstreamLsrMapped()) catchUpWithRouters(*fecConfig);
  if (!calcDownstreamLsrMappingAvail(*fecConfig)) fecChangeNumBump(*fecConfig);
}

// When another router takes a neighbour's place, the entry in intfIpToId names the new one, and the neighbour's labels
// go. changedNextHops_ may not have reached this FEC yet when its last label goes. So the routers behind its vias are
// looked up first. Otherwise DownstreamMappingAvailSm would tell other agents for a moment that none has a label.
void FecConfigSm::catchUpWithRouters(FecConfig& fecConfig) {
  for (const FibVia& via : fecConfig.via())
    if (routerBehind(via) != fecConfig.viaRouterIdMapping(via)) handleViaAllIntfForVia(fecConfig.fwdEqvClass(), via);
}

bool FecConfigSm::peerBinds(const RouterId& router, const Fec& fec) const {
  const Ptr<LabelBindingTableColl>& peers = config_->peerLabelBindingTable();
  const auto table = peers ? peers->bindingTable(router) : nullptr;
  return table && binds(*table, fec);
}

// Returns whether mappedLsr has changed.
bool FecConfigSm::updateMappedLsr(const RouterId& router, FecConfig& fecConfig) {
  if (!router) return false;
  const bool mapped = fecConfig.downstreamLsrHas(router) && peerBinds(router, fecConfig.fwdEqvClass());
  if (mapped == fecConfig.mappedLsrHas(router)) return false;
  if (mapped)
    fecConfig.mappedLsrIs(router);
  else
    fecConfig.mappedLsrDel(router);
  return true;
}

void FecConfigSm::handlePeerTable(FecConfig& fecConfig) {
  TRACE_HANDLER(fecConfig.fwdEqvClass());
  for (const RouterId& router : fecConfig.downstreamLsr())
    if (updateMappedLsr(router, fecConfig)) fecChangeNumBump(fecConfig);
}

// Returns whether downstreamLsrMappingAvail has changed. If so, changeNum has been raised.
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
