#pragma once
#include "MplsAgent/agent/LabelSources.h"
#include "MplsAgent/state/SrContext.h"
#include "platform/host/StagesHelper.h"
#include "platform/kiv/Machines.h"
#include "platform/kiv/Rerun.h"
#include "platform/mpls/status/LfibIpLookupStatus.h"

namespace MplsAgent {

class GracefulRestartSm;

// The root of the agent's machines. It sets them up, follows the configuration and the protocols by switching label
// sources on and off, and tells the driver and other agents whether the agent is at work.
//
// A change arrives as a notice of one of the entities in RootContext. computeProtocolStatus() sums up which protocols
// are on, and LabelSources brings the sources in line. From there the machines of each source, and those that
// handleInitialized() has set up once for all, work by themselves: each watches what the one before it writes. Two
// functions list all machines: handleInitialized() here, and lfibGenSourceSetupAlt() for each label source.
class MplsAgentRoot final : public Kiv::StateMachine {
 public:
  // ssoGracefulRestart: this start follows a switchover, and the hardware forwards by what an earlier run published.
  // ssoStagesHelper: the stages of the switchover; null at a normal start.
  MplsAgentRoot(Ptr<const RootContext> context, bool ssoGracefulRestart, Ptr<AgentBase::StagesHelper> ssoStagesHelper);
  ~MplsAgentRoot() override;

  // The switchover has reached "TunnelTablesReady" or "SystemLfibReady". GracefulRestartSm completes the stage when the
  // tunnels or the label routes are back; without a graceful restart it is complete at once.
  void doStage(const std::string& stage);
  // Prints the state of the graceful restart, indented by so many blanks.
  void dumpState(std::ostream& out, unsigned indent) const { grState_->dumpState(out, indent); }

  const Ptr<MplsGrState>& grState() const { return grState_; }
  // Null unless a graceful restart is under way.
  const Ptr<GracefulRestartSm>& grSm() const { return grSm_; }
  const Ptr<SrContext>& srContext() const { return srContext_; }
  const Ptr<Mpls::LfibIpLookupStatus>& lfibIpLookupStatus() const { return lfibIpLookupStatus_; }
  const Ptr<LfibGenSourceColl>& lfibGenSourceColl() const { return labelSources_.lfibGenSourceColl(); }

 private:
  void handleInitialized() override;
  void gracefulRestartSetup();
  void handleSsoGrDone();
  void removeGrSm();
  void srContextSetup();
  void tiLfaSetup();
  void lfibHwStatusMergeSetup();
  void decapSetup();
  void staticRoutesSetup();
  Ptr<Mpls::LfibStatus> lfibOf(Mpls::LFib::Source source) const;
  void computeProtocolStatus();
  void handleMplsRouting();
  void handleNexthopResolutionAllowDefaultRoute();
  void updateDmaMplsEnable(bool enabled);
  void updateRunnability();

  const Ptr<const RootContext> ctx_;
  const Ptr<AgentBase::StagesHelper> ssoStagesHelper_;
  const Ptr<MplsGrState> grState_ = Lumo::make<MplsGrState>();
  const Ptr<LfibSplitCleanup> splitCleanup_ = Lumo::make<LfibSplitCleanup>("lsc");
  const Ptr<Mpls::LfibStatus> mergedMemtabLfib_ = Lumo::make<Mpls::LfibStatus>("mergedMemtabLfib");
  const Ptr<Mpls::RouteConfig> mplsRouteConfig_ = Lumo::make<Mpls::RouteConfig>("mplsRouteConfig");
  // The multicast labels whose packets also go to a VRF of this router. MvpnDecapSm writes them, and
  // LfibMulticastStaticConfigSm joins them with the static multicast routes.
  const Ptr<Mpls::LfibCorestoreStatus> staticMvpnDecapLfib_ = Lumo::make<Mpls::LfibCorestoreStatus>("staticMvpnDecap");
  const Ptr<Mpls::LfibIpLookupStatus> lfibIpLookupStatus_ = Lumo::make<Mpls::LfibIpLookupStatus>();
  const Ptr<SrContext> srContext_ = Lumo::make<SrContext>();
  Zok::TimerTask runnabilityTask_, ssoGrDoneTimer_, sweepLimitTimer_;
  LabelSources labelSources_;
  Kiv::Rerun protocolStatusRun_;
  Kiv::Machines machines_;
  Ptr<GracefulRestartSm> grSm_;
};

}  // namespace MplsAgent
