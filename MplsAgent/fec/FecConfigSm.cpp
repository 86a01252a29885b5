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
      for (const FibVia& via : gone->viaAllIntf()) updateNextHop(fec, via.nextHop);
    handleFecConfig(fec);
  });
  watch<Map::fecConfigAttr, FecConfig::viaAllIntfAttr>(
      fecConfigMap_, [this](const Fec& fec, const FibVia& via) { handleViaAllIntfForVia(fec, via); });
  watch<Map::fecConfigAttr, FecConfig::downstreamLsrAttr>(
      fecConfigMap_, [this](const Fec& fec, const RouterId&) { calcDownstreamLsrMappingAvail(fec); });
  watch<Map::fecConfigAttr, FecConfig::mappedLsrAttr>(
      fecConfigMap_, [this](const Fec& fec, const RouterId&) { calcDownstreamLsrMappingAvail(fec); });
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
  for (const FecConfig& fecConfig : fecConfigMap_->fecConfig()) {
    handleFecLocal(fecConfig.fwdEqvClass());
    handleFecConfig(fecConfig.fwdEqvClass());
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
  if (fecConfig->mplsLs() != binding->mplsLs()) handleFecAllLocalLabel(fec);  // the binding went and came again
}

void FecConfigSm::handleFecLocalLabel(const Fec& fec, const MplsDynamicLabelStack& stack) {
  TRACE_HANDLER(" FEC: {}, LabelStack: {}", fec, stack);
  handleFecAllLocalLabel(fec);
}

void FecConfigSm::handleFecAllLocalLabel(const Fec& fec) {
  const Ptr<LabelBindingTable> local = config_->localLabelBindingTable();
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  const auto binding = local ? local->binding(fec) : nullptr;
  if (!initialized_ || !fecConfig || !binding) return;
  TRACE_HANDLER(fec);
  const auto before = fecConfig->mplsLs(), now = binding->mplsLs();
  if (before.empty() && now.empty()) return;
  fecConfig->mplsLsIs(now);
  fecChangeNumBump(*fecConfig);
}

void FecConfigSm::handleFecConfig(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!initialized_ || !fecConfig) return;
  handleFecAllLocalLabel(fec);
  for (const FibVia& via : fecConfig->viaAllIntf()) handleViaAllIntfForVia(fec, via);
  for (const FibVia& via : fecConfig->via())
    if (!fecConfig->viaAllIntfHas(via)) handleViaAllIntfForVia(fec, via);
  handlePeerTable(*fecConfig);
  calcDownstreamLsrMappingAvail(fec);
}

void FecConfigSm::handleMetricPref(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (initialized_ && fecConfig) fecChangeNumBump(*fecConfig);
}

void FecConfigSm::handleViaAllIntfForVia(const Fec& fec, const FibVia& via) {
  updateNextHop(fec, via.nextHop);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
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
  fecChangeNumBump(fecConfig);
}

void FecConfigSm::handleViaDel(FecConfig& fecConfig, const FibVia& via) {
  TRACE_HANDLER(" FEC:{}, FibVia: {}", fecConfig.fwdEqvClass(), via);
  if (const RouterId before = fecConfig.viaRouterIdMapping(via)) TRACE_DECISION("Removing dsRtrId: {}", before);
  fecConfig.viaDel(via);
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
  const auto nextHop = nextHops_->nextHop(address);
  if (!nextHop) return;
  walks_.add(nextHop->fec(), [address, this](const Fec& fec) {
    const auto fecConfig = fecConfigMap_->fecConfig(fec);
    if (!fecConfig) return;
    for (const FibVia& via : fecConfig->via())
      if (via.nextHop == address) handleViaAllIntfForVia(fec, via);
  });
}

void FecConfigSm::updateNextHop(const Fec& fec, const Zonet::IpGenAddr& address) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  const FecConfig::Vias vias = fecConfig ? fecConfig->viaAllIntf() : FecConfig::Vias();
  if (std::any_of(vias.begin(), vias.end(), [&](const FibVia& via) { return via.nextHop == address; }))
    return nextHops_->nextHopIs(address)->fecIs(fec);
  const auto nextHop = nextHops_->nextHop(address);
  if (nextHop && nextHop->fecDel(fec) && !nextHop->fecs()) nextHops_->nextHopDel(address);
}

// A change of mappedLsr already moves the change number when it changes the availability.
void FecConfigSm::handlePeerMplsLabel(const RouterId& router, const Fec& fec) {
  TRACE_HANDLER("rtrId: {}, FEC: {}", router, fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!fecConfig) return;
  const Ptr<LabelBindingTableColl> peers = config_->peerLabelBindingTable();
  const auto table = peers ? peers->bindingTable(router) : nullptr;
  const auto binding = table ? table->binding(fec) : nullptr;
  const bool bound = binding && binding->mplsLss();
  if (bound == fecConfig->mappedLsrHas(router)) return;
  const uint32_t changeNum = fecConfig->changeNum();
  if (bound)
    fecConfig->mappedLsrIs(router);
  else
    fecConfig->mappedLsrDel(router);
  if (fecConfig->changeNum() == changeNum) fecChangeNumBump(*fecConfig);
}

void FecConfigSm::handlePeerTable(const FecConfig& fecConfig) {
  const Fec fec = fecConfig.fwdEqvClass();
  TRACE_HANDLER(fec);
  for (const RouterId& router : fecConfig.mappedLsr()) handlePeerMplsLabel(router, fec);
  const Ptr<LabelBindingTableColl> peers = config_->peerLabelBindingTable();
  if (!peers) return;
  for (const LabelBindingTable& table : peers->bindingTable()) handlePeerMplsLabel(table.routerId(), fec);
}

void FecConfigSm::calcDownstreamLsrMappingAvail(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!fecConfig) return;
  const FecConfig::Routers routers = fecConfig->downstreamLsr();
  const bool avail = std::any_of(routers.begin(), routers.end(),
                                 [&](const RouterId& router) { return fecConfig->mappedLsrHas(router); });
  TRACE_DECISION("downstreamLsrMappingAvail: {}", avail);
  if (avail == fecConfig->downstreamLsrMappingAvail()) return;
  fecConfig->downstreamLsrMappingAvailIs(avail);
  fecChangeNumBump(*fecConfig);
}

}  // namespace MplsAgent
