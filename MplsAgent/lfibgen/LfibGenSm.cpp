#include "MplsAgent/lfibgen/LfibGenSm.h"

#include "platform/kiv/system/Toggle.h"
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
constexpr Kiv::Seconds kDueTolerance = 0.01;  // so early is on time

}  // namespace

LfibGenSm::LfibGenSm(Ptr<const LfibGenConfig> config, Ptr<const FecConfigMap> fecConfigMap,
                     Ptr<const Mpls::ExtraForwardingInfo> extraForwardingInfo,
                     Ptr<const Routing::Hardware::Status> routingHwStatus, Ptr<Zok::TaskScheduler> scheduler,
                     Ptr<Mpls::LfibWriter> lfibWriter, Ptr<FecTunnels> tunnels,
                     Ptr<Mpls::LibProducerGrState> libGrState)
    : config_(std::move(config)),
      fecConfigMap_(std::move(fecConfigMap)),
      extraForwardingInfo_(std::move(extraForwardingInfo)),
      routingHwStatus_(std::move(routingHwStatus)),
      lfibWriter_(std::move(lfibWriter)),
      tunnels_(std::move(tunnels)),
      libGrState_(std::move(libGrState)),
      source_(fecConfigMap_->source()),
      traits_(lfibGenTraits(source_)),
      deletionTimer_(this, scheduler, "LfibGenRouteDeletion", [this] { handleDueDeletions(); }),
      conflicts_(this, source_, scheduler, [this] { return allDone(); }),
      walks_(this, scheduler, "LfibGenProcessAllFecs"),
      routeReview_(this, scheduler, "LfibGenProcessFec", [this](const Fec& fec) {
        computeLfibForFec(fec);
        maybeUpdateBacklogEmpty();
      }) {
  using Map = FecConfigMap;
  watch<Map::fecConfigAttr>(fecConfigMap_, [this](const Fec& fec, const FecConfig* gone) {
    if (!gone) return;  // a new one has nothing yet
    formerLabelsIs(fec, gone->mplsLs());
    scheduleRouteReview(fec);
  });
  watch<Map::fecConfigAttr, FecConfig::mplsLsAttr>(
      fecConfigMap_, [this](const Fec& fec, const FecConfig::LabelStacks* before) { formerLabelsIs(fec, *before); });
  watch<Map::fecConfigAttr, FecConfig::changeNumAttr>(fecConfigMap_,
                                                      [this](const Fec& fec) { scheduleRouteReview(fec); });
}

void LfibGenSm::handleInitialized() {
  // FecConfigSm says when a label comes or goes. Here are the changes that it doesn't look at.
  follow<LfibGenConfig::localLabelBindingTableAttr>(config_, [this](const Ptr<LabelBindingTable>& now, auto&) {
    using Table = LabelBindingTable;
    watch<Table::filteredFecAttr>(now, [this](const Fec& fec) { scheduleRouteReview(fec); });
    if (traits_.requiredFlag.flag)
      watch<Table::bindingAttr, FecLabelSet::fecLabelSetFlagsAttr>(
          now, [this](const Fec& fec) { scheduleRouteReview(fec); });
    scheduleAllRoutes();
  });
  follow<LfibGenConfig::peerLabelBindingTableAttr>(config_, [this](const Ptr<LabelBindingTableColl>& now, auto&) {
    using Peers = LabelBindingTableColl;
    using Table = LabelBindingTable;
    watch<Peers::bindingTableAttr, Table::filteredFecAttr>(
        now, [this](const Mpls::RouterId& router, const Fec& fec) { handlePeerLabel(router, fec); });
    watch<Peers::bindingTableAttr, Table::bindingAttr, FecLabelSet::mplsLsAttr>(
        now, [this](const Mpls::RouterId& router, const Fec& fec, auto&) { handlePeerLabel(router, fec); });
    scheduleAllRoutes();
  });
  if (traits_.externalFec) {
    watch<Routing::Hardware::Status::lfibOptimizationSupportedAttr>(routingHwStatus_, [this] { scheduleAllRoutes(); });
    watch<LfibGenConfig::enableLfibOptimizationsAttr>(config_, [this] { scheduleAllRoutes(); });
    watch<LfibGenConfig::optimizeMplsTunnelsAttr>(config_, [this] { scheduleAllRoutes(); });
  }
  if (!tunnels_) return handleAdopted();
  watch<LfibGenConfig::entropyLabelAttr>(config_, [this] { scheduleAllRoutes(); });
  watch<Mpls::ExtraForwardingInfo::fecForwardingInfoAttr, Mpls::FecForwardingInfo::downstreamElcAttr>(
      extraForwardingInfo_, [this](const Fec& fec) {
        if (config_->entropyLabel()) scheduleRouteReview(fec);
      });
  tunnels_->adopt(walks_, [this] { handleAdopted(); });
}

void LfibGenSm::handleAdopted() {
  initialized_ = true;
  // Routes of an earlier generator; their FECs may have lost the labels meanwhile.
  walks_.add(lfibWriter_->lfib()->lfibRoute(), [this](const Mpls::LfibRoute& route) {
    formerLabelsIs(route.fec, {{route.routeKey.topLabel()}});
    scheduleRouteReview(route.fec);
  });
  scheduleAllRoutes();
}

void LfibGenSm::handlePeerLabel(const Mpls::RouterId& router, const Fec& fec) {
  const auto fecConfig = fecConfigMap_->fecConfig(fec);
  if (fecConfig && fecConfig->downstreamLsrHas(router)) scheduleRouteReview(fec);
}

void LfibGenSm::scheduleRouteReview(const Fec& fec) {
  if (initialized_) routeReview_.add(fec);
}

void LfibGenSm::scheduleAllRoutes() {
  if (!initialized_) return;
  TRACE_HANDLER();
  walks_.addOnce(
      fecConfigMap_->fecConfig(), [this](const FecConfig& fecConfig) { computeLfibForFec(fecConfig.fwdEqvClass()); },
      [this] { maybeUpdateBacklogEmpty(); });
}

void LfibGenSm::handleDueDeletions() {
  const Ptr<Zok::TaskScheduler> scheduler = deletionTimer_.taskScheduler();
  while (reacts() && routeDelayedDelete_.first().time <= scheduler->currentTime()) {
    const Fec fec = routeDelayedDelete_.first().fec;
    computeLfibForFec(fec);
    LUMO_ASSERT(!routeDelayedDelete_.fecTimeHas(fec));
    if (scheduler->taskShouldYield()) break;
  }
  deletionTimer_.expirationTimeIs(routeDelayedDelete_.first().time);
  maybeUpdateBacklogEmpty();
}

bool LfibGenSm::allDone() const { return !routeReview_.pending() && walks_.empty() && !routeDelayedDelete_.fecTimes(); }

void LfibGenSm::maybeUpdateBacklogEmpty() {
  if (libGrState_) libGrState_->lfibGenSmBacklogEmptyIs(allDone());
}

void LfibGenSm::computeLfibForFec(const Fec& fec) {
  TRACE_HANDLER(fec);
  const auto former = formerLabels_.take(fec);  // first: each write may lead to further changes
  const Ptr<const FecConfig> fecConfig = fecConfigMap_->fecConfig(fec);
  const InLabels inLabels = fecConfig ? inLabelsOf(fecConfig->mplsLs()) : InLabels();
  if (!fecConfig || !allowLfibForFec(fec)) {
    TRACE_DECISION("  no FecConfig or not allowed");
    removeLfibForFec(fec, inLabels);
  } else if (fecConfig->popAndLookupRoute()) {
    computeLfibForPopAndLookupRoute(fec, inLabels);
  } else {
    addOrRemoveLfibForFec(*fecConfig, inLabels);
  }
  if (former)
    for (const MplsLabel label : former->value)
      if (!inLabels.contains(label)) removeRoute(fec, label);
}

bool LfibGenSm::allowLfibForFec(const Fec& fec) const {
  const Ptr<LabelBindingTable>& local = config_->localLabelBindingTable();
  if (!local || local->filteredFec(fec)) return false;
  const LfibGenTraits::RequiredFlag& required = traits_.requiredFlag;
  if (!required.flag) return true;
  const auto binding = local->binding(fec);
  const bool allowed = binding && binding->fecLabelSetFlags().*required.flag;
  TRACE_DECISION("FEC: {} {} {}", fec, required.name, allowed);
  return allowed;
}

void LfibGenSm::addOrRemoveLfibForFec(const FecConfig& fecConfig, const InLabels& inLabels) {
  const Fec& fec = fecConfig.fwdEqvClass();
  if (!fecConfig.downstreamLsrMappingAvail()) {
    if (!fecConfig.downstreamLsr().empty()) {
      TRACE_DECISION("  no mapped LSR");
      removeLfibForFec(fec, inLabels);
    } else if (!fecConfig.via().empty()) {
      TRACE_DECISION("  no downstream LSR");
      processRouteDelayedDelete(fec, inLabels);
    } else {
      TRACE_DECISION("  no vias");
      removeLfibForFec(fec, inLabels);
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

void LfibGenSm::addLfibForFec(const FecConfig& fecConfig, const InLabels& inLabels, const FecVias& vias) {
  const Fec& fec = fecConfig.fwdEqvClass();
  const bool ucmp = isUcmpEligibleFec(fecConfig);
  const bool lfibOptimization =
      vias.complete && isExternalFecSupported() && config_->enableLfibOptimizations() && fecConfig.adjFecId();
  for (const MplsLabel inLabel : inLabels) {
    if (!addOwnerMappings(fec, inLabel)) continue;
    const MplsLabelAction action =
        lfibOptimization ? computeOptimizedLfibLabelAction(vias.viaSet, inLabel) : MplsLabelAction::none;
    lfibWriter_->lfibRouteIs(action == MplsLabelAction::none
                                 ? computeUnOptimizedLfibRoute(source_, fecConfig, inLabel, vias.viaSet, ucmp)
                                 : computeOptimizedLfibRoute(source_, fecConfig, inLabel, action));
  }
  if (tunnels_) publishTunnel(fecConfig, vias, ucmp);
  routeDelayedDelete_.delFec(fec);
}

void LfibGenSm::publishTunnel(const FecConfig& fecConfig, const FecVias& vias, bool ucmp) {
  const bool entropyLabel = takesEntropyLabel(fecConfig.fwdEqvClass());
  if (vias.complete && isExternalFecSupported() && config_->optimizeMplsTunnels())
    if (const auto via = computeOptimizedTunnelVia(fecConfig, vias.viaSet, routingHwStatus_->tunnelFecIdConversion()))
      return tunnels_->publish(fecConfig, via, false, entropyLabel);
  tunnels_->publish(fecConfig, vias.viaSet, ucmp, entropyLabel);
}

void LfibGenSm::computeLfibForPopAndLookupRoute(const Fec& fec, const InLabels& inLabels) {
  for (const MplsLabel inLabel : inLabels) {
    if (!addOwnerMappings(fec, inLabel)) continue;
    TRACE_DECISION("installed popAndLookup route for {}", fec);
    lfibWriter_->lfibRouteIs(computePopAndLookupRoute(source_, fec, inLabel));
  }
  if (tunnels_) tunnels_->withdraw(fec);
  routeDelayedDelete_.delFec(fec);
}

bool LfibGenSm::isExternalFecSupported() const {
  return traits_.externalFec && routingHwStatus_->lfibOptimizationSupported();
}

bool LfibGenSm::isUcmpEligibleFec(const FecConfig& fecConfig) const {
  const auto& adjacencies = config_->forwardingGenStatus();
  return adjacencies && Kiv::getToggleState("FibGenMountPath", "RoutingLib.json") &&
         adjacencies->fec(fecConfig.adjFecId()).ucmpEligible;
}

bool LfibGenSm::takesEntropyLabel(const Fec& fec) const {
  if (!config_->entropyLabel()) return false;
  const auto info = extraForwardingInfo_->fecForwardingInfo(fec);
  return info && info->downstreamElc();
}

void LfibGenSm::processRouteDelayedDelete(const Fec& fec, const InLabels& inLabels) {
  const Kiv::Seconds now = deletionTimer_.taskScheduler()->currentTime();
  if (!routeDelayedDelete_.fecTimeHas(fec)) {
    routeDelayedDelete_.addTimeFec(now + kRouteDeletionDelay, fec);
    deletionTimer_.scheduleTaskLowestDelay(kRouteDeletionDelay);
  } else if (routeDelayedDelete_.fecTime(fec) <= now + kDueTolerance) {
    removeLfibForFec(fec, inLabels);
  }
}

void LfibGenSm::removeLfibForFec(const Fec& fec, const InLabels& inLabels) {
  for (const MplsLabel inLabel : inLabels) removeRoute(fec, inLabel);
  if (tunnels_) tunnels_->withdraw(fec);
  routeDelayedDelete_.delFec(fec);
}

// The labels for which a route can stand.
LfibGenSm::InLabels LfibGenSm::inLabelsOf(const FecConfig::LabelStacks& stacks) {
  InLabels result;
  for (const Mpls::MplsDynamicLabelStack& stack : stacks) {
    TRACE_DECISION("   labelStack: {}", stack);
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
  const Fec owner = lfibWriter_->lfib()->lfibRoute(Mpls::RouteKey::fromLabel(label)).fec;
  if (owner && owner != fec) {
    TRACE_DECISION("ERROR: already owned by {}", owner);
    conflicts_.conflictFecIs(label, fec);
    return false;
  }
  conflicts_.conflictFecDel(label, fec);
  return true;
}

// The FEC gives the label up.
void LfibGenSm::removeRoute(const Fec& fec, MplsLabel label) {
  conflicts_.conflictFecDel(label, fec);
  const auto route = lfibWriter_->lfib()->lfibRouteFind(Mpls::RouteKey::fromLabel(label));
  if (!route) return;
  if (route->fec != fec) {
    TRACE_AT(4, "not removing LFIB route with owner: {}", route->fec);
    return;
  }
  TRACE_DECISION("remove LFIB route");
  lfibWriter_->lfibRouteDel(route->routeKey);
  conflicts_.conflictFec(label, [this](const Fec& waiting) { scheduleRouteReview(waiting); });
}

void LfibGenSm::formerLabelsIs(const Fec& fec, const FecConfig::LabelStacks& stacks) {
  if (!initialized_ || stacks.empty()) return;
  auto* former = formerLabels_.find(fec);
  if (!former) former = formerLabels_.insert({fec, {}});
  for (const Mpls::MplsDynamicLabelStack& stack : stacks) former->value.insert(stack.top());
}

}  // namespace MplsAgent
