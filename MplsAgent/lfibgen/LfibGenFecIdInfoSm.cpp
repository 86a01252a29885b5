/*
 * Makes label routes for FECs whose vias sit in a shared FecIdInfo. Changes of labels, vias or the
 * routers behind next hops are reduced to a scheduled review in the base class, which later calls
 * addOrRemoveLfibForFec() here. That method works out the via set afresh and then writes the
 * routes, removes them or starts a delayed removal, so the watches need to say only which FEC to
 * look at, not what changed.
 */
#include "MplsAgent/lfibgen/LfibGenFecIdInfoSm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace MplsAgent {

using Mpls::FibVia;
using Routers = Mpls::IntfIpToRouterIdMappingTable;

TRACE_MODULE("LfibGenSm");

void LfibGenFecIdInfoSm::handleInitialized() {
  watch<FecConfigMap::fecConfigAttr, FecConfig::mplsLsAttr>(fecConfigMap_,
                                                            [this](const Fec& fec) { scheduleRouteReview(fec); });
  watch<FecIdInfoTable::fecIdInfoAttr, FecIdInfo::viaChangeNumAttr>(fecIdInfoTable_, [this](Memtab::Fib::FecId id) {
    if (const auto info = fecIdInfoTable_->fecIdInfo(id)) handleFecIdInfo(*info);
  });
  follow<LfibGenConfig::intfIpToIdAttr>(config_, [this](const Ptr<Routers>& now, auto&) {
    if (!now) return;
    TRACE_DECISION("setting intfIpToIdTable");
    watch<Routers::fibViaToIdAttr>(now, [this, now](const FibVia& via) {
      TRACE_DECISION("fibVia {} routerId {}", via, now->fibViaToId(via));
      handleFibViaToId(via.nextHop);
    });
    watch<Routers::intfIpToIdAttr>(now, [this](const Zonet::IpGenAddr& nextHop) { handleFibViaToId(nextHop); });
    // A new table can change the router behind any via, so all FECs are reviewed and not just
    // those of one next hop.
    scheduleAllRoutes();
  });
  // Reviews asked for by the watches above are dropped until the base class has set initialized_.
  // It then schedules all FECs itself, which makes up for them.
  LfibGenSm::handleInitialized();
}

// Skips a FecIdInfo without vias. As a rule it is new, and FibFecIdInfoSm has yet to read its adjacency from the FIB.
void LfibGenFecIdInfoSm::handleFecIdInfo(const FecIdInfo& info) {
  if (info.viaAllIntf().empty() && info.via().empty()) return;
  TRACE_DECISION("fecIdInfo for fecId: {} routes: {}", info.fecId(), info.routes());
  for (const Fec& fec : info.route()) scheduleRouteReview(fec);
}

// Compares only the addresses: a via may differ from its key in fibViaToId in weight and flag, and on a tunnel in the
// interface.
void LfibGenFecIdInfoSm::handleFibViaToId(const Zonet::IpGenAddr& nextHop) {
  // Nothing here indexes the adjacencies by next hop, so each change of a router costs a scan over
  // all of them.
  for (const FecIdInfo& info : fecIdInfoTable_->fecIdInfo())
    if (std::ranges::any_of(info.via(), [&](const FibVia& via) { return via.nextHop == nextHop; }))
      handleFecIdInfo(info);
}

bool LfibGenFecIdInfoSm::isDownstreamLsr(const FecConfig& fecConfig, const Mpls::RouterId& router) const {
  // Without the router table or the FecIdInfo the answer is false, so handlePeerLabel() ignores
  // the label.
  const Ptr<Routers>& routers = config_->intfIpToId();
  const auto info = fecIdInfoTable_->fecIdInfo(fecConfig.adjFecId());
  return routers && info &&
         std::ranges::any_of(info->via(), [&](const FibVia& via) { return routers->routerIdFromVia(via) == router; });
}

void LfibGenFecIdInfoSm::addOrRemoveLfibForFec(FecConfig& fecConfig, const InLabels& inLabels) {
  const Fec& fec = fecConfig.fwdEqvClass();
  if (!fecConfig.adjFecId()) {
    TRACE_DECISION("  remove route as no fecId for fwdEqvClass {}", fec);
    removeLfibForFec(fec, inLabels);
    // The tunnel is let go only after the routes are gone, as they may lead into it.
    fecConfig.repairTunnelIs(nullptr);
    return;
  }
  const FecVias vias = computeViaSetForFecFromFecIdInfo(fecConfig);
  if (vias.viaSet)
    addLfibForFec(fecConfig, inLabels, vias);
  else if (vias.allFiltered())
    removeLfibForFec(fec, inLabels);
  else
    processRouteDelayedDelete(fec, inLabels);
}

FecVias LfibGenFecIdInfoSm::computeViaSetForFecFromFecIdInfo(const FecConfig& fecConfig) const {
  const Fec& fec = fecConfig.fwdEqvClass();
  TRACE_HANDLER(fec);
  const Ptr<Routers>& routers = config_->intfIpToId();
  const auto info = fecIdInfoTable_->fecIdInfo(fecConfig.adjFecId());
  if (!info) TRACE_DECISION("   no fecIdInfo for fecId: {}", fecConfig.adjFecId());
  FecVias result;
  // If either is missing, no via is added and the result stays empty. The caller then delays the
  // removal instead of doing it at once.
  if (routers && info)
    for (const FibVia& via : info->via())
      result.add(fecConfigMap_->source(), fec, via, routers->routerIdFromVia(via), config_->peerLabelBindingTable());
  return result;
}

}  // namespace MplsAgent
