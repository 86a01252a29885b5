/*
 * Turns FecConfigs into LFIB routes and, where tunnels_ is set, into tunnels. Notices about
 * labels, filters, peers, flags and colours queue FECs in routeReview_ or start a walk in walks_,
 * and each review works out the wanted state from the inputs of that moment. Reviews begin once
 * handleAdopted() has set initialized_; it also covers routes found in the LFIB. A FEC that loses
 * its next hops can keep its routes for a while through routeDelayedDelete_ and deletionTimer_,
 * and a FEC that wants a label held by another waits in conflicts_. The LFIB itself records who
 * owns a label.
 */
#include "MplsAgent/lfibgen/LfibGenSm.h"

#include <algorithm>

#include "MplsAgent/lfibgen/FecRepairs.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FecLabelSet;
using Mpls::LabelBindingTable;
using Mpls::LabelBindingTableColl;
using Zonet::MplsLabel;
using Zonet::MplsLabelAction;

TRACE_MODULE("LfibGenSm");

namespace {

constexpr Kiv::Seconds kRouteDeletionDelay = 5;
constexpr Kiv::Seconds kDueTolerance = 0.01;  // a review this shortly before a deletion is due removes the routes

}  // namespace

// The parameter fecConfigMap is moved from, so source_ is read through the member. This needs
// fecConfigMap_ to be declared before source_, and source_ before traits_ and conflicts_. The
// scheduler is copied, not moved, because several members take it.
LfibGenSm::LfibGenSm(Ptr<const LfibGenConfig> config, Ptr<FecConfigMap> fecConfigMap,
                     Ptr<const Mpls::ExtraForwardingInfo> extraForwardingInfo,
                     Ptr<const Routing::Hardware::Status> routingHwStatus, Ptr<Zok::TaskScheduler> scheduler,
                     Ptr<Mpls::LfibWriter> lfibWriter, Ptr<FecTunnels> tunnels,
                     Ptr<Mpls::LibProducerGrState> libGrState, std::vector<Ptr<const Zok::Backlog>> upstream)
    : config_(std::move(config)),
      fecConfigMap_(std::move(fecConfigMap)),
      extraForwardingInfo_(std::move(extraForwardingInfo)),
      routingHwStatus_(std::move(routingHwStatus)),
      lfibWriter_(std::move(lfibWriter)),
      tunnels_(std::move(tunnels)),
      libGrState_(std::move(libGrState)),
      source_(fecConfigMap_->source()),
      traits_(lfibGenTraits(source_)),
      upstream_(std::move(upstream)),
      deletionTimer_(this, scheduler, "LfibGenRouteDeletion", [this] { handleDueDeletions(); }),
      conflicts_(this, source_, scheduler, [this] { return allDone(); }),
      walks_(this, scheduler, "LfibGenProcessAllFecs"),
      routeReview_(this, scheduler, "LfibGenProcessFec", [this](const Fec& fec) { reviewFec(fec); }) {
  using Map = FecConfigMap;
  watch<Map::fecConfigAttr>(fecConfigMap_, [this](const Fec& fec, const FecConfig* gone) {
    if (!gone) return;  // a new FecConfig has no labels yet
    // The review will find no FecConfig and so no labels. Only what is recorded here tells it
    // which routes to remove.
    formerLabelsIs(fec, gone->mplsLs());
    scheduleRouteReview(fec);
  });
  // Just records the labels and schedules nothing. The review comes from changeNum below or, for a
  // source without FecConfigSm, from the subclass.
  watch<Map::fecConfigAttr, FecConfig::mplsLsAttr>(
      fecConfigMap_, [this](const Fec& fec, const FecConfig::LabelStacks* before) { formerLabelsIs(fec, *before); });
  watch<Map::fecConfigAttr, FecConfig::changeNumAttr>(fecConfigMap_,
                                                      [this](const Fec& fec) { scheduleRouteReview(fec); });
  for (const auto& backlog : upstream_) watch<Zok::Backlog::emptyAttr>(backlog, [this] { handleUpstream(); });
}

void LfibGenSm::handleInitialized() {
  // FecConfigSm raises changeNum when a label comes or goes, but not when a filter or a flag changes that
  // allowLfibForFec() reads.
  follow<LfibGenConfig::localLabelBindingTableAttr>(config_, [this](const Ptr<LabelBindingTable>& now, auto&) {
    using Table = LabelBindingTable;
    watch<Table::filteredFecAttr>(now, [this](const Fec& fec) { scheduleRouteReview(fec); });
    // allowLfibForFec() reads the flags only for a source that requires one, so other sources can
    // ignore their changes.
    if (traits_.requiredFlag.flag)
      watch<Table::bindingAttr, FecLabelSet::fecLabelSetFlagsAttr>(
          now, [this](const Fec& fec) { scheduleRouteReview(fec); });
    scheduleAllRoutes();
  });
  follow<LfibGenConfig::peerLabelBindingTableAttr>(config_, [this](const Ptr<LabelBindingTableColl>& now, auto&) {
    watchPeers(now);
    scheduleAllRoutes();
  });
  // For other sources isExternalFecSupported() is false whatever these settings are, so their
  // routes cannot depend on them.
  if (traits_.externalFec) {
    watch<Routing::Hardware::Status::lfibOptimizationSupportedAttr>(routingHwStatus_, [this] { scheduleAllRoutes(); });
    watch<LfibGenConfig::enableLfibOptimizationsAttr>(config_, [this] { scheduleAllRoutes(); });
    watch<LfibGenConfig::optimizeMplsTunnelsAttr>(config_, [this] { scheduleAllRoutes(); });
  }
  // What follows serves only the tunnels. Without them there is nothing to adopt, and reviews can
  // start at once.
  if (!tunnels_) return handleAdopted();
  watch<LfibGenConfig::entropyLabelAttr>(config_, [this] { scheduleAllRoutes(); });
  watch<Mpls::ExtraForwardingInfo::fecForwardingInfoAttr, Mpls::FecForwardingInfo::downstreamElcAttr>(
      extraForwardingInfo_, [this](const Fec& fec) {
        // While the option is off, takesEntropyLabel() does not look at downstreamElc. Turning it
        // on reviews all FECs, so nothing skipped here is lost.
        if (config_->entropyLabel()) scheduleRouteReview(fec);
      });
  watchFlexAlgoColors();
  watch<Mpls::LibProducerGrState::lfibGenSmReadyAttr>(libGrState_, [this] { updateTunnelTableSeqNum(); });
  // Reviews stay switched off until the callback runs, so no route or tunnel is written while the
  // existing tunnels are still being adopted.
  tunnels_->adopt(walks_, [this] { handleAdopted(); });
}

void LfibGenSm::handleDelete() {
  // The FecConfigs are shared and can outlive this machine, so it takes its repair tunnels out of
  // them. When replaced() holds, they stay in place.
  if (!traits_.tiLfa || replaced()) return;
  for (FecConfig& fecConfig : fecConfigMap_->fecConfig()) fecConfig.repairTunnelIs(nullptr);
}

void LfibGenSm::watchPeers(const Ptr<LabelBindingTableColl>& peers) {
  using Peers = LabelBindingTableColl;
  using Table = LabelBindingTable;
  using Mpls::RouterId;
  watch<Peers::bindingTableAttr, Table::filteredFecAttr>(
      peers, [this](const RouterId& router, const Fec& fec) { handlePeerLabel(router, fec); });
  watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::mplsLsAttr>(
      peers, [this](const RouterId& router, const Fec& fec, auto&) { handlePeerLabel(router, fec); });

  // A binding or a table that is removed with its labels gives no notice of mplsLs. FecConfigSm raises changeNum then,
  // but it ignores Q nodes, which TI-LFA needs, and sources with NextHops::srAdjacencies have no FecConfigSm.
  if (!traits_.tiLfa && traits_.nextHops != LfibGenTraits::NextHops::srAdjacencies) return;
  watch<Peers::bindingTableAttr, Table::bindingAttr>(
      peers, [this](const RouterId& router, const Fec& fec, const FecLabelSet* gone) {
        if (gone) handlePeerLabel(router, fec);
      });
  watch<Peers::bindingTableAttr>(peers, [this](const RouterId&, const Table* gone) {
    // The notice names the router but no FEC, so every FEC has to be reviewed.
    if (gone && gone->bindings()) scheduleAllRoutes();
  });
}

bool LfibGenSm::upstreamBusy() const {
  return std::ranges::any_of(upstream_, [](const auto& backlog) { return !backlog->empty(); });
}

void LfibGenSm::handleUpstream() {
  // Runs for each upstream backlog that changes, but acts only when all are empty. From then on
  // addOrRemoveLfibForFec() no longer treats the next hops as out of date and comes to a decision.
  if (!undecided_.size() || upstreamBusy()) return;
  TRACE_HANDLER(undecided_.size());
  walks_.addOnce(Kiv::SetRange<Fec>(undecided_), [this](const Fec& fec) {
    // Taken out before the review, because the review puts the FEC back if an upstream backlog has
    // filled again.
    undecided_.take(fec);
    scheduleRouteReview(fec);
  });
}

void LfibGenSm::watchFlexAlgoColors() {
  using Definitions = FlexAlgo::Config::definitionAttr;
  const auto handleColor = [this](FlexAlgo::AlgoId algo) { handleFlexAlgoColor(algo); };
  watch<Definitions>(config_->flexAlgoConfig(), handleColor);
  watch<Definitions, FlexAlgo::Definition::colorAttr>(config_->flexAlgoConfig(), handleColor);
  watch<Definitions, FlexAlgo::Definition::colorDefinedAttr>(config_->flexAlgoConfig(), handleColor);
}

void LfibGenSm::handleAdopted() {
  // Must come first, as formerLabelsIs() and both schedule methods do nothing while this is false.
  initialized_ = true;
  // The LFIB may hold routes of an earlier LfibGenSm for labels that their FECs no longer have.
  walks_.add(lfibWriter_->lfib()->lfibRoute(), [this](const Mpls::LfibRoute& route) {
    // Treats the label of the found route as a former one. If the FEC still has the label, the
    // review keeps it; otherwise the review removes the route.
    formerLabelsIs(route.fec, {{route.routeKey.topLabel()}});
    scheduleRouteReview(route.fec);
  });
  scheduleAllRoutes();
}

void LfibGenSm::handlePeerLabel(const Mpls::RouterId& router, const Fec& fec) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (!fecConfig) return;
  // The routes of a FEC depend on the labels of its downstream routers and, with a repair tunnel,
  // on that of the Q node. Labels from other routers are ignored, which spares a review for each
  // of them.
  const TiLfa::RepairVia* repair = repairViaOf(*fecConfig, *config_);
  if ((repair && repair->qNode == router) || isDownstreamLsr(*fecConfig, router)) scheduleRouteReview(fec);
}

bool LfibGenSm::isDownstreamLsr(const FecConfig& fecConfig, const Mpls::RouterId& router) const {
  return fecConfig.downstreamLsrHas(router);
}

void LfibGenSm::handleFlexAlgoColor(FlexAlgo::AlgoId algo) {
  const auto [color, colorDefined] = tunnels_->flexAlgoColorForAlgo(algo);
  TRACE_DECISION("colorDefined: {} color: {}", colorDefined, color);
  // A walk under way may still need the algorithms set earlier, so the set is cleared only when no
  // walk is left. If 128 changes and then 129 before the walk ends, both stay set and the FECs of
  // both are reviewed. Bits that linger because of some other walk cost only extra reviews.
  if (walks_.empty()) recolored_.reset();
  recolored_.set(algo);
  walks_.addOnce(fecConfigMap_->fecConfig(), [this](const FecConfig& fecConfig) {
    const Fec& fec = fecConfig.fwdEqvClass();
    if (fec.fecType() == Mpls::prefixAlgoFec() && recolored_[fec.algoId()]) scheduleRouteReview(fec);
  });
}

void LfibGenSm::scheduleRouteReview(const Fec& fec) {
  // Dropping early requests is harmless for FECs in the map, since handleAdopted() schedules them
  // all.
  if (initialized_) routeReview_.add(fec);
}

void LfibGenSm::scheduleAllRoutes() {
  if (!initialized_) return;
  TRACE_HANDLER();
  // The walk reviews each FEC directly instead of filling routeReview_ with the whole map.
  walks_.addOnce(fecConfigMap_->fecConfig(),
                 [this](const FecConfig& fecConfig) { reviewFec(fecConfig.fwdEqvClass()); });
}

void LfibGenSm::handleDueDeletions() {
  const Ptr<Zok::TaskScheduler> scheduler = deletionTimer_.taskScheduler();
  // The loop and the last line read first() without asking whether an entry exists, so first() of
  // an empty collection must yield a time that is never due.
  while (reacts() && routeDelayedDelete_.first().time <= scheduler->currentTime()) {
    // A copy, because the review can delete the entry it comes from.
    const Fec fec = routeDelayedDelete_.first().fec;
    // If the next hops are still missing, processRouteDelayedDelete() finds the time reached and
    // removes the routes. If they are back, the routes are written anew and the deletion is
    // cancelled.
    reviewFec(fec);
    routeDelayedDelete_.delFec(fec);  // reviewFec() leaves the FEC in while FibSm holds it back
    // FECs left over are already due, so the expiration time set below lies in the past or present
    // and the timer carries on with them.
    if (scheduler->taskShouldYield()) break;
  }
  deletionTimer_.expirationTimeIs(routeDelayedDelete_.first().time);
}

bool LfibGenSm::allDone() const { return !routeReview_.pending() && walks_.empty() && !routeDelayedDelete_.fecTimes(); }

// Stops deletionTimer_ when no FEC waits for its deletion any more: the timer is a WorkTask, and would keep the Backlog
// busy until it runs.
void LfibGenSm::cancelDelayedDelete(const Fec& fec) {
  routeDelayedDelete_.delFec(fec);
  if (!routeDelayedDelete_.fecTimes() && deletionTimer_.taskScheduled()) deletionTimer_.stopTimerTask();
}

void LfibGenSm::updateTunnelTableSeqNum() {
  if (libGrState_->tunnelProducer()) libGrState_->tunnelTableSeqNumIs(tunnels_->sequence());
}

// FibSm holds a FEC back by deferProtectedFecProcessing. It raises changeNum when it finds that the IGP defers the
// route, and when it resets the hold; both bring the FEC here.
void LfibGenSm::reviewFec(const Fec& fec) {
  const Ptr<FecConfig> fecConfig = fecConfigMap_->fecConfig(fec);
  if (fecConfig && fecConfig->deferProtectedFecProcessing()) {
    TRACE_DECISION(" FEC protected {}", fec);
    // A FEC that is held back keeps its routes and tunnel as they are. Once the IGP is known to
    // defer it, a deletion that was already waiting must not strike either.
    if (fecConfig->deferredByIgp()) cancelDelayedDelete(fec);
  } else {
    computeLfibForFec(fec, fecConfig);
  }
}

// Brings the routes and the tunnel of one FEC in line with its inputs, and clears up after former
// labels last. If 100 and 101 are recorded as former and the FEC now has 101 and 102, routes are
// settled for 101 and 102, and then only 100 is removed. Without a FecConfig inLabels is empty, so
// all routes go by way of the former labels, while removeLfibForFec() withdraws the tunnel.
void LfibGenSm::computeLfibForFec(const Fec& fec, const Ptr<FecConfig>& fecConfig) {
  TRACE_HANDLER(source_, fec);
  const auto former = formerLabels_.take(fec);  // before the writes below, which may add new ones
  const InLabels inLabels = fecConfig ? inLabelsOf(fecConfig->mplsLs()) : InLabels();
  if (!fecConfig || !allowLfibForFec(fec)) {
    TRACE_DECISION("  no FecConfig or not allowed");
    removeLfibForFec(fec, inLabels);
  } else if (fecConfig->popAndLookupRoute()) {
    computeLfibForPopAndLookupRoute(*fecConfig, inLabels);
  } else {
    addOrRemoveLfibForFec(*fecConfig, inLabels);
  }
  if (former)
    for (const MplsLabel label : former->value)
      if (!inLabels.contains(label)) removeRoute(fec, label);
}

bool LfibGenSm::allowLfibForFec(const Fec& fec) const {
  const Ptr<LabelBindingTable>& local = config_->localLabelBindingTable();
  if (!fec || !local || local->filteredFec(fec)) return false;
  // The flag is a pointer to a member of the label set flags, and is null for a source that asks
  // for none. When one is required, a FEC without a local binding is refused.
  const LfibGenTraits::RequiredFlag& required = traits_.requiredFlag;
  if (!required.flag) return true;
  const auto binding = local->binding(fec);
  const bool allowed = binding && binding->fecLabelSetFlags().*required.flag;
  TRACE_DECISION("FEC: {} {} {}", fec, required.name, allowed);
  return allowed;
}

void LfibGenSm::addOrRemoveLfibForFec(FecConfig& fecConfig, const InLabels& inLabels) {
  const Fec& fec = fecConfig.fwdEqvClass();
  // Has to be asked first. A failed neighbour also makes the mapping unavailable, and the branches
  // below could then remove the routes at once, though the repair tunnel still carries their
  // packets.
  if (hasLostProtectedHop(fecConfig)) {
    TRACE_DECISION("  protected next hop lost");
    processRouteDelayedDelete(fec, inLabels);
    return;
  }
  if (!fecConfig.downstreamLsrMappingAvail()) {
    // There are next hops, but no router is known behind them. That may pass, so the routes get
    // the delay. If routers are known but none has a label, the routes go at once, unless upstream
    // work is pending.
    if (!fecConfig.via().empty() && fecConfig.downstreamLsr().empty()) {
      TRACE_DECISION("  no downstream LSR");
      processRouteDelayedDelete(fec, inLabels);
    } else if (upstreamBusy() && isPublished(fec, inLabels)) {
      TRACE_DECISION("  next hops may be out of date");
      // Not a final verdict: handleUpstream() brings the FEC back when the upstream backlogs are
      // empty. The delay runs meanwhile, so the routes still go if upstream stays busy until it
      // ends.
      undecided_.add({fec});
      processRouteDelayedDelete(fec, inLabels);
    } else if (!fecConfig.via().empty()) {
      TRACE_DECISION("  no mapped LSR");
      removeLfibForFec(fec, inLabels);
    } else {
      TRACE_DECISION("  no vias");
      removeLfibForFec(fec, inLabels);
      fecConfig.repairTunnelIs(nullptr);
    }
    return;
  }
  const FecVias vias = computeViaSetForFec(source_, fecConfig, config_->peerLabelBindingTable());
  if (vias.viaSet) {
    addLfibForFec(fecConfig, inLabels, vias);
  } else {
    TRACE_DECISION("  no usable vias");
    removeLfibForFec(fec, inLabels);
  }
}

// The neighbour behind the next hop that the FEC's tunnel protects is no longer known, or takes no label any more. It
// is likely to have failed. Until the IGP gives the FEC a new route, the tunnel takes the packets around the neighbour;
// a route without the tunnel would lose them.
bool LfibGenSm::hasLostProtectedHop(const FecConfig& fecConfig) {
  if (!fecConfig.repairTunnel()) return false;
  const FecConfig::Vias vias = fecConfig.via();
  // The tunnel protects a single next hop. With more vias or none, the FEC no longer depends on
  // that one alone.
  if (vias.size() != 1) return false;
  const Tunnel::TunnelTable::MplsVia& primary = fecConfig.repairTunnel()->tunnelEntry().via;
  // If the via differs from the one in the tunnel, the IGP has already moved the FEC, and the old
  // tunnel must not keep its routes.
  return vias[0].nextHop == primary.nextHop && vias[0].intf == primary.intf &&
         (fecConfig.keepsLostRouter() || !fecConfig.downstreamLsrMappingAvail());
}

void LfibGenSm::addLfibForFec(FecConfig& fecConfig, const InLabels& inLabels, const FecVias& vias) {
  const Fec& fec = fecConfig.fwdEqvClass();
  const FecConfig::RepairTunnel formerTunnel = fecConfig.repairTunnel();  // held until no route leads into it
  // Without incoming labels no backup is computed, and the line below then clears any tunnel left
  // from before.
  const TiLfa::Backup backup =
      traits_.tiLfa && !inLabels.empty() ? computeTiLfaTunnelForFec(fecConfig, vias.viaSet, *config_) : TiLfa::Backup();
  // Must come before isUcmpEligibleFec(), which reads the repair tunnel from the FecConfig.
  fecConfig.repairTunnelIs(backup.tunnel);
  Mpls::ViaSet bypass;
  if (backup) bypass.viaIs(backup.bypassVia);
  // With a backup, the bypass via alone replaces the computed vias, both in the label routes and
  // in the published tunnel.
  const Mpls::ViaSet& viaSet = backup ? bypass : vias.viaSet;

  const bool ucmp = isUcmpEligibleFec(fecConfig);
  const bool mayOptimize = vias.complete && isExternalFecSupported() && fecConfig.adjFecId();
  for (const MplsLabel inLabel : inLabels) {
    // Only this label is skipped. The FEC waits for it in conflicts_, and its other labels and its
    // tunnel go ahead.
    if (!addOwnerMappings(fec, inLabel)) continue;
    MplsLabelAction action = MplsLabelAction::none;
    if (mayOptimize && config_->enableLfibOptimizations())
      action = computeOptimizedLfibLabelAction(vias.viaSet, inLabel);
    // The bypass is tried only if the plain vias could be optimized. Either step can end in none,
    // and then the route lists its vias itself.
    if (backup && action != MplsLabelAction::none) action = computeOptimizedLfibLabelAction(bypass, inLabel);
    lfibWriter_->lfibRouteIs(action == MplsLabelAction::none
                                 ? computeUnOptimizedLfibRoute(source_, fecConfig, inLabel, viaSet, ucmp)
                                 : computeOptimizedLfibRoute(source_, fecConfig, inLabel, action));
  }
  if (tunnels_) publishTunnel(fecConfig, viaSet, mayOptimize && !backup, ucmp);
  cancelDelayedDelete(fec);
}

void LfibGenSm::publishTunnel(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool mayOptimize, bool ucmp) {
  const bool entropyLabel = takesEntropyLabel(fecConfig.fwdEqvClass());
  // Without a usable optimized via, control falls through to the full via set. The optimized form
  // is published with ucmp false.
  if (mayOptimize && config_->optimizeMplsTunnels())
    if (const auto via = computeOptimizedTunnelVia(fecConfig, viaSet, routingHwStatus_->tunnelFecIdConversion()))
      return tunnels_->publish(fecConfig, via, false, entropyLabel);
  tunnels_->publish(fecConfig, viaSet, ucmp, entropyLabel);
}

void LfibGenSm::computeLfibForPopAndLookupRoute(FecConfig& fecConfig, const InLabels& inLabels) {
  const Fec& fec = fecConfig.fwdEqvClass();
  for (const MplsLabel inLabel : inLabels) {
    if (!addOwnerMappings(fec, inLabel)) continue;
    TRACE_DECISION("installed popAndLookup route for {}", fec);
    lfibWriter_->lfibRouteIs(computePopAndLookupRoute(source_, fec, inLabel));
  }
  if (tunnels_) tunnels_->withdraw(fec);
  // Let go after the writes above, which replace routes that may have led into the tunnel.
  fecConfig.repairTunnelIs(nullptr);
  cancelDelayedDelete(fec);
}

bool LfibGenSm::isExternalFecSupported() const {
  return traits_.externalFec && routingHwStatus_->lfibOptimizationSupported();
}

bool LfibGenSm::isUcmpEligibleFec(const FecConfig& fecConfig) const {
  const auto& adjacencies = config_->forwardingGenStatus();
  // A FEC with a repair tunnel is never eligible, even if its adjacency is.
  if (!adjacencies || fecConfig.repairTunnel()) return false;
  const auto* adjacency = Memtab::Fib::AdjacencyTable::fecAttr::read(*adjacencies, fecConfig.adjFecId());
  return adjacency && adjacency->ucmpEligible;
}

bool LfibGenSm::takesEntropyLabel(const Fec& fec) const {
  if (!config_->entropyLabel()) return false;
  const auto info = extraForwardingInfo_->fecForwardingInfo(fec);
  return info && info->downstreamElc();
}

void LfibGenSm::processRouteDelayedDelete(const Fec& fec, const InLabels& inLabels) {
  // A FEC that cannot use its next hops should not hold up others that wait for the same label.
  // Labels that have a route are left alone, including its own, which stays until the deletion.
  for (const MplsLabel inLabel : inLabels)
    if (isFree(inLabel)) stopWaiting(fec, inLabel);
  const Kiv::Seconds now = deletionTimer_.taskScheduler()->currentTime();
  // The time is set by the first review that finds the loss, and later ones do not extend it. A
  // loss at 100 s is due at 105 s: a review at 103 s changes nothing, while one at 104.995 s lies
  // within the tolerance and removes the routes.
  if (!routeDelayedDelete_.fecTimeHas(fec)) {
    routeDelayedDelete_.addTimeFec(now + kRouteDeletionDelay, fec);
    deletionTimer_.scheduleTaskLowestDelay(kRouteDeletionDelay);
  } else if (routeDelayedDelete_.fecTime(fec) <= now + kDueTolerance) {
    removeLfibForFec(fec, inLabels);
  }
}

void LfibGenSm::removeLfibForFec(const Fec& fec, const InLabels& inLabels) {
  // Each removal can pass its label on to a waiting FEC. If inLabels is empty, just the tunnel and
  // a pending deletion are dealt with.
  for (const MplsLabel inLabel : inLabels) removeRoute(fec, inLabel);
  if (tunnels_) tunnels_->withdraw(fec);
  cancelDelayedDelete(fec);
}

// The labels for which the LFIB can have a route. Implicit null is none: it never arrives on a packet.
LfibGenSm::InLabels LfibGenSm::inLabelsOf(const FecConfig::LabelStacks& stacks) {
  InLabels result;
  for (const Mpls::MplsDynamicLabelStack& stack : stacks) {
    TRACE_DECISION("   labelStack: {}", stack);
    // Only the top label matters to the LFIB, so stacks that share it yield one entry.
    const MplsLabel label = stack.top();
    if (label == MplsLabel::implicitNull)
      TRACE_DECISION("Skipping LFIB for implicitNull");
    else if (label.isOnWire())
      result.insert(label);
  }
  return result;
}

// Claims the label for the FEC. False when it belongs to another.
bool LfibGenSm::addOwnerMappings(const Fec& fec, MplsLabel label) {
  // A free label gives an empty owner. The claim takes effect only when the caller writes the
  // route, since the LFIB is the sole record of ownership.
  const Fec owner = lfibWriter_->lfib()->lfibRoute(Mpls::RouteKey::fromLabel(label)).fec;
  if (owner && owner != fec) {
    TRACE_DECISION("ERROR: already owned by {}", owner);
    conflicts_.conflictFecIs(label, fec);
    return false;
  }
  conflicts_.conflictFecDel(label, fec);
  return true;
}

// Ends the FEC's claim to the label: removes the label's route if it is the FEC's, and takes the FEC out of conflicts_.
void LfibGenSm::removeRoute(const Fec& fec, MplsLabel label) {
  const auto route = lfibWriter_->lfib()->lfibRouteFind(Mpls::RouteKey::fromLabel(label));
  if (route && route->fec != fec) {
    TRACE_AT(4, "not removing LFIB route with owner: {}", route->fec);
  } else if (route) {
    TRACE_DECISION("remove LFIB route");
    lfibWriter_->lfibRouteDel(route->routeKey);
  }
  // Needed even if the route belongs to another FEC, because this one may itself be waiting for
  // the label.
  stopWaiting(fec, label);
}

// Whether the FEC has a label route or a tunnel.
bool LfibGenSm::isPublished(const Fec& fec, const InLabels& inLabels) const {
  return (tunnels_ && tunnels_->publishes(fec)) || std::ranges::any_of(inLabels, [&](MplsLabel label) {
           return lfibWriter_->lfib()->lfibRoute(Mpls::RouteKey::fromLabel(label)).fec == fec;
         });
}

bool LfibGenSm::isFree(MplsLabel label) const {
  return !lfibWriter_->lfib()->lfibRouteHas(Mpls::RouteKey::fromLabel(label));
}

// When the label is free, only the first FEC that waits for it in conflicts_ is reviewed. That FEC takes the label, or
// its review calls this function, which passes the label on to the next.
void LfibGenSm::stopWaiting(const Fec& fec, MplsLabel label) {
  conflicts_.conflictFecDel(label, fec);
  // Say FEC A gives up label 100 while B and C wait for it. B is scheduled, and if it cannot use
  // the label, its own review comes here and schedules C. While a route still holds the label,
  // nobody is woken.
  const Fec next = conflicts_.firstConflictFec(label);
  if (next && isFree(label)) scheduleRouteReview(next);
}

void LfibGenSm::formerLabelsIs(const Fec& fec, const FecConfig::LabelStacks& stacks) {
  // Before initialized_ is set this machine has written no routes, and handleAdopted() finds those
  // of an earlier one in the LFIB itself.
  if (!initialized_ || stacks.empty()) return;
  auto* former = formerLabels_.find(fec);
  if (!former) former = formerLabels_.insert({fec, {}});
  // Labels add up over several changes until computeLfibForFec() takes the whole set, so a label
  // that came and went between two reviews is still cleared.
  for (const Mpls::MplsDynamicLabelStack& stack : stacks) former->value.insert(stack.top());
}

}  // namespace MplsAgent
