#include "MplsAgent/agent/MplsAgentRoot.h"

#include "MplsAgent/agent/RoutingConfigReactor.h"
#include "MplsAgent/agent/SrIgpReactor.h"
#include "MplsAgent/agent/SrOptimizationSm.h"
#include "MplsAgent/decap/DecapSmManager.h"
#include "MplsAgent/fec/DownstreamMappingAvailSm.h"
#include "MplsAgent/gr/GracefulRestartSm.h"
#include "MplsAgent/hwstatus/LfibHwStatusMergeSmManager.h"
#include "MplsAgent/merge/LfibDebugSyncSm.h"
#include "MplsAgent/merge/LfibMemtabMergeSm.h"
#include "MplsAgent/sources/LdpLeftoversSm.h"
#include "MplsAgent/split/LfibSplitSmManager.h"
#include "MplsAgent/sr/SrRootSm.h"
#include "MplsAgent/staticconfig/LfibMulticastStaticConfigSmManager.h"
#include "MplsAgent/staticconfig/MplsConfigSmManager.h"
#include "MplsAgent/staticconfig/MplsGlobalConfigSm.h"
#include "MplsAgent/staticconfig/StaticTunnelSm.h"
#include "MplsAgent/tilfa/SrIgpTiLfaSm.h"
#include "MplsAgent/tilfa/TunnelTableSm.h"
#include "platform/lumo/Assert.h"
#include "platform/mpls/config/RouteConfigMergerSm.h"
#include "platform/mpls/machines/PlatformMachines.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("Mpls");

// How long a graceful restart may keep the sweep gate closed. Until the gate opens, LfibSplitCleanupSm lets no
// withdrawal of a route reach the hardware.
static constexpr Kiv::Seconds kSweepLimit = 300;

MplsAgentRoot::MplsAgentRoot(Ptr<const RootContext> context, bool ssoGracefulRestart,
                             Ptr<AgentBase::StagesHelper> ssoStagesHelper)
    : ctx_(std::move(context)),
      ssoStagesHelper_(std::move(ssoStagesHelper)),
      runnabilityTask_(this, ctx_->scheduler, "runnabilityTask", [this] { updateRunnability(); }),
      ssoGrDoneTimer_(this, ctx_->scheduler, "ssoGrDoneTimer", [this] { removeGrSm(); }),
      sweepLimitTimer_(this, ctx_->scheduler, "sweepLimitTimer",
                       [this] {
                         ctx_->sweepGate->open();
                         handleSsoGrDone();
                       }),
      labelSources_(ctx_, grState_) {
  grState_->ssoGracefulRestartIs(ssoGracefulRestart);
  watch<MplsGrState::ssoGrDoneAttr>(grState_, [this] { handleSsoGrDone(); });
  watch<MplsGrState::routeStatusReadyAttr>(grState_, [this] { handleSsoGrDone(); });
  watch<MplsGrState::forwardingStatusReadyAttr>(grState_, [this] { handleSsoGrDone(); });
  watch<Mpls::Config::mplsRoutingAttr>(ctx_->mplsConfig, [this] {
    computeProtocolStatus();
    handleMplsRouting();
  });
  watch<Mpls::Config::nexthopResolutionAllowDefaultRouteAttr>(ctx_->mplsConfig,
                                                              [this] { handleNexthopResolutionAllowDefaultRoute(); });
  watch<Ldp::LdpStatusColl::grStatusAttr>(ctx_->ldpStatusColl, [this](auto&) { computeProtocolStatus(); });
  watch<Kiv::Dir::entityPtrAttr>(ctx_->bgpPeerInfoStatusDir, [this](auto&) { computeProtocolStatus(); });
  watch<SrTePolicy::Status::enabledAttr>(ctx_->srTeStatus, [this] { computeProtocolStatus(); });
}

MplsAgentRoot::~MplsAgentRoot() = default;

// Sets up the agent's machines. machines_ also ends them in this order. What matters of it:
// - gracefulRestartSetup() comes first. It closes the sweep gate, which holds back only the SweepTimers that start
//   later. If LfibSplitCleanupSm (in LfibSplitSmManager) had started before, the outputs would lose the earlier run's
//   routes within a minute, whether the label sources have made them again or not.
// - In srContextSetup(), SrRootSm comes last, for it may set up an IGP as it starts. The IGP's machines need what
//   SrContext has by then: the LfibNumbers, and the DedupTunnelTable of TunnelTableSm.
// - SrIgpReactor and TunnelTableSm must also end before SrRootSm, whose end takes the IGPs' contexts out of SrContext.
//   SrIgpReactor would hear of that, and make this root switch label sources while it is being destroyed. TunnelTableSm
//   disowns the backup tunnels at its end. Otherwise they would go with the IGPs' machines, while the hardware still
//   has routes that lead into them.
// - computeProtocolStatus() creates the LFIBs that decapSetup(), LfibDebugSyncSm and staticRoutesSetup() write.
//   lfibOf() asserts that they exist.
// - SrOptimizationSm comes after computeProtocolStatus(). The source isisProxySegment is told only of changes of the
//   setting optimizeLfibRoutes. If that is off at the start, SrOptimizationSm takes it for a change, and tells the
//   sources that are on by then.
// - In staticRoutesSetup(), RouteConfigMergerSm comes before MplsConfigSmManager.
//
// The other machines could start in any order, even the split, the merge and the label sources: each begins with what
// its inputs hold already, and hears of what comes later.
void MplsAgentRoot::handleInitialized() {
  TRACE_HANDLER();
  if (grState_->ssoGracefulRestart()) gracefulRestartSetup();
  machines_.run<Mpls::LabelRangeResolver>(ctx_->mplsConfig, ctx_->mplsStatus);
  machines_.run<Mpls::LabelManagerSm>(ctx_->scheduler, ctx_->corestore.store(), ctx_->labelRequestDir, ctx_->mplsConfig,
                                      ctx_->labelManagerStatus);
  machines_.run<StaticTunnelSm>(ctx_->cliStaticTunnelConfig, ctx_->staticTunnelTable, ctx_->ipStatus, ctx_->ip6Status,
                                ctx_->scheduler);
  machines_.run<LfibSplitSmManager>(
      LfibSplitSmManager::Inputs{mergedMemtabLfib_, ctx_->mplsConfig, ctx_->transitLfibHwStatus,
                                 ctx_->decapLfibHwStatus, ctx_->backlog, ctx_->sweepGate, grState_, splitCleanup_},
      ctx_->status, ctx_->outputBacklog->scheduler());
  machines_.run<LfibMemtabMergeSm>(ctx_->status->lfibMemtabInput(), mergedMemtabLfib_, ctx_->mplsConfig,
                                   ctx_->outputBacklog->scheduler());

  ctx_->agentRuntimeStatus->agentEnabledIs(true);
  handleMplsRouting();
  handleNexthopResolutionAllowDefaultRoute();
  srContextSetup();
  computeProtocolStatus();
  machines_.run<LdpLeftoversSm>(LdpLeftoversSm::Inputs{ctx_->mplsConfig,
                                                       lfibGenSourceColl(),
                                                       ctx_->ldpTunnelTable,
                                                       {ctx_->ldpNexthopConfig, ctx_->ldpLdpOverRsvpNexthopConfig}},
                                ctx_->scheduler, ctx_->sweepGate);
  machines_.run<SrOptimizationSm>(ctx_->mplsConfig, ctx_->bgpLuLfib, lfibGenSourceColl());

  lfibHwStatusMergeSetup();
  decapSetup();
  machines_.run<LfibDebugSyncSm>(Mpls::LFib::Source::debug, ctx_->debugLfib, lfibOf(Mpls::LFib::Source::debug));
  staticRoutesSetup();
  machines_.run<DownstreamMappingAvailSm>(lfibGenSourceColl(), ctx_->mplsApiStatus->dsMappingSourceColl(),
                                          ctx_->scheduler);
  machines_.run<MplsGlobalConfigSm>(ctx_->mplsConfig, ctx_->hwCapability, ctx_->mplsRoutingInfo);
  machines_.run<RoutingConfigReactor>(ctx_->routingConfig, ctx_->routing6Config, lfibIpLookupStatus_);
}

// Holds back the removal of what the earlier run has left, and starts the machines that judge when this run has caught
// up.
void MplsAgentRoot::gracefulRestartSetup() {
  ctx_->sweepGate->close();
  sweepLimitTimer_.scheduleTaskDelay(kSweepLimit);
  grSm_ = Kiv::machine<GracefulRestartSm>(
      GracefulRestartSm::Inputs{.grState = grState_,
                                .stagesHelper = ssoStagesHelper_,
                                .lfibMemtabInput = ctx_->status->lfibMemtabInput(),
                                .ldpCommonLibLabelBindingTable = ctx_->ldpCommonLibLabelBindingTable,
                                .srContext = srContext_,
                                .routeStatus = ctx_->routeStatus,
                                .adjacencies = ctx_->adjacencies,
                                .ldpImportBacklog = ctx_->ldpImportBacklog,
                                .outputBacklog = ctx_->outputBacklog,
                                .scheduler = ctx_->scheduler});
}

// Opens the sweep gate when both stages are complete and the FIB has settled. The stages don't always wait for the FIB,
// but label routes whose next hops come from there are incomplete without it. After kSweepLimit the gate is open
// anyway. grSm_ goes in a later turn, because its machines are still at work inside this notice.
void MplsAgentRoot::handleSsoGrDone() {
  TRACE_HANDLER();
  const bool fibReady = grState_->routeStatusReady() && grState_->forwardingStatusReady();
  if (!grState_->ssoGrDone() || (!fibReady && sweepLimitTimer_.taskScheduled())) return;
  sweepLimitTimer_.stopTimerTask();
  ctx_->sweepGate->open();
  ssoGrDoneTimer_.scheduleTask();
}

void MplsAgentRoot::removeGrSm() {
  TRACE_HANDLER();
  LUMO_ASSERT(grState()->ssoGrDone());
  grSm_ = nullptr;
}

// handleInitialized() says why in this order.
void MplsAgentRoot::srContextSetup() {
  srContext_->lfibNumbersIs(ctx_->lfibNumbers);
  machines_.run<SrIgpReactor>(srContext_, ctx_->status->lfibMemtabInput(), [this] { computeProtocolStatus(); });
  tiLfaSetup();
  machines_.run<SrRootSm>(ctx_->srCorestoreDir, SrInputs{.memtab = ctx_->memtab,
                                                         .scheduler = ctx_->scheduler,
                                                         .sweepGate = ctx_->sweepGate,
                                                         .srContext = srContext_,
                                                         .mplsConfig = ctx_->mplsConfig,
                                                         .protocolAgentModelStatus = ctx_->protocolAgentModelStatus,
                                                         .routingHwStatus = ctx_->routingHwStatus,
                                                         .adjacencies = ctx_->adjacencies});
}

// Runs the machines of TI-LFA: one for the backup tunnels of all IGPs, and one for each IGP.
void MplsAgentRoot::tiLfaSetup() {
  machines_.run<TiLfa::TunnelTableSm>(
      TiLfa::TunnelTableSm::Inputs{ctx_->memtab.store(), ctx_->transitLfib, ctx_->mplsConfig,
                                   grState_->ssoGracefulRestart() ? splitCleanup_ : nullptr},
      ctx_->tiLfaTunnelTable, srContext_, ctx_->scheduler, ctx_->sweepGate);
  const TiLfa::Surroundings surroundings{ctx_->memtab.store(),  ctx_->scheduler,     ctx_->mplsConfig,
                                         ctx_->routingHwStatus, ctx_->cspfClientDir, ctx_->topoDbExportDir};
  for (const SrIgpMplsSource& igp : kSrIgps)
    machines_.run<SrIgpTiLfaSm>(igp, srContext_, lfibGenSourceColl(), surroundings, ctx_->sweepGate);
}

void MplsAgentRoot::lfibHwStatusMergeSetup() {
  const Status& status = *ctx_->status;
  machines_.run<LfibHwStatusMergeSmManager>(
      TrackedLfib{mergedMemtabLfib_, status.lfibViaSetKeyRouteKeyInfoColl(), status.lfibViaSetKeyViaKeyInfoColl()},
      ctx_->decapLfib, LfibHwStatuses{ctx_->transitLfibHwStatus, ctx_->decapLfibHwStatus, ctx_->systemLfibHwStatus},
      status.lfibRouteKeyMcastViaSetKeyDecapViaKeyMap(), ctx_->scheduler);
}

void MplsAgentRoot::decapSetup() {
  machines_.run<DecapSmManager>(DecapSmManager::Context{.mplsConfig = ctx_->mplsConfig,
                                                        .hwCapability = ctx_->hwCapability,
                                                        .vrfLabelConfigDir = ctx_->vrfLabelConfigDir,
                                                        .cliVrfLabelConfig = ctx_->cliVrfLabelConfig,
                                                        .cliMcastVrfLabelConfig = ctx_->cliMcastVrfLabelConfig,
                                                        .vrfIdMapStatus = ctx_->vrfIdMapStatus,
                                                        .mvpnIntfStatus = ctx_->mvpnIntfStatus,
                                                        .routingHwRouteStatus = ctx_->routingHwRouteStatus,
                                                        .decapLfib = ctx_->decapLfib,
                                                        .vrfLabelLfib = lfibOf(Mpls::LFib::Source::vrfLabel),
                                                        .staticMvpnDecapLfib = staticMvpnDecapLfib_,
                                                        .lfibIpLookupStatus = lfibIpLookupStatus_,
                                                        .ioctlDrvInterface = ctx_->ioctlDrvInterface,
                                                        .corestore = ctx_->corestore,
                                                        .scheduler = ctx_->scheduler,
                                                        .sweepGate = ctx_->sweepGate});
}

// RouteConfigMergerSm has merged the configured routes when its start returns. If MplsConfigSmManager started before,
// it would find no route, and withdraw the next-hop requests of the earlier run from the resolver.
void MplsAgentRoot::staticRoutesSetup() {
  machines_.run<LfibMulticastStaticConfigSmManager>(
      StaticMulticastInputs{ctx_->staticMcastLfib, staticMvpnDecapLfib_, ctx_->adjacencies},
      ctx_->multicastNexthopConfig, ctx_->multicastNexthopStatus, lfibOf(Mpls::LFib::Source::staticMulticast),
      ctx_->scheduler);
  machines_.run<Mpls::RouteConfigMergerSm>(mplsRouteConfig_, ctx_->mplsRouteConfigDir, ctx_->cliMplsRouteConfig,
                                           ctx_->scheduler);
  mplsRouteConfig_->readyIs(true);
  machines_.run<MplsConfigSmManager>(
      StaticRouteInputs{ctx_->mplsConfig, mplsRouteConfig_, ctx_->memtabNhgStatus, ctx_->bgpPeerInfoStatusDir,
                        ctx_->adjacencies, ctx_->routingHwStatus},
      ctx_->nexthopConfig, ctx_->nexthopStatus, lfibOf(Mpls::LFib::Source::staticMpls), ctx_->scheduler);
}

// Only for sources that are always on. computeProtocolStatus() must have run.
Ptr<Mpls::LfibStatus> MplsAgentRoot::lfibOf(Mpls::LFib::Source source) const {
  const auto instance = ctx_->status->lfibColl(source);
  LUMO_ASSERT(instance);
  return instance->memtabLfib();
}

void MplsAgentRoot::doStage(const std::string& stage) {
  TRACE_HANDLER(stage);
  LUMO_ASSERT(stage == "TunnelTablesReady" || stage == "SystemLfibReady");
  if (grSm_) return grSm_->doStage(stage);
  TRACE_DECISION("completed");
  ssoStagesHelper_->doStageComplete(stage);
}

// When a label source comes or goes, another agent may react by changing the configuration, which calls this again.
// protocolStatusRun_ then repeats the set-up after the present one, never inside it.
void MplsAgentRoot::computeProtocolStatus() {
  TRACE_HANDLER();
  protocolStatusRun_([this] {
    labelSources_.lfibGenSourceSetup({.mplsEnabled = ctx_->mplsConfig->mplsRouting(),
                                      .ldpEnabled = ctx_->ldpStatusColl->grStatuss() > 0,
                                      .bgpEnabled = ctx_->bgpPeerInfoStatusDir->entityPtrHas(L3::DEFAULT_NS),
                                      .srTeEnabled = ctx_->srTeStatus->enabled(),
                                      .igps = igpProtocolTables(*srContext_)});
  });
}

// agentRuntimeStatus tells other agents at once that MPLS is on, but that it is off only in a later turn, when this
// agent's machines have heard of it.
void MplsAgentRoot::handleMplsRouting() {
  TRACE_HANDLER();
  const bool enabled = ctx_->mplsConfig->mplsRouting();
  updateDmaMplsEnable(enabled);
  if (enabled) {
    TRACE_DECISION("immediate runnability update");
    updateRunnability();
  } else {
    TRACE_DECISION("schedule runnability update");
    runnabilityTask_.scheduleTask();
  }
}

void MplsAgentRoot::handleNexthopResolutionAllowDefaultRoute() {
  TRACE_HANDLER();
  const bool allowed = ctx_->mplsConfig->nexthopResolutionAllowDefaultRoute();
  TRACE_DECISION("nexthopResolutionAllowDefaultRoute: {}", allowed);
  ctx_->lfibInfo->nexthopResolutionAllowDefaultRouteIs(allowed);
}

void MplsAgentRoot::updateDmaMplsEnable(bool enabled) {
  TRACE_HANDLER(enabled);
  ctx_->ioctlDrvInterface->tell(enabled ? "mpls_enable 1" : "mpls_enable 0");
}

void MplsAgentRoot::updateRunnability() {
  TRACE_HANDLER();
  ctx_->agentRuntimeStatus->agentEnabledIs(ctx_->mplsConfig->mplsRouting());
}

}  // namespace MplsAgent
