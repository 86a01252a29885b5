#pragma once
#include <bitset>
#include <vector>

#include "MplsAgent/lfibgen/FecRoutes.h"
#include "MplsAgent/lfibgen/FecTunnels.h"
#include "MplsAgent/lfibgen/LabelConflicts.h"
#include "MplsAgent/lfibgen/OrderedTimeFecColl.h"
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/LfibGenConfig.h"
#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/mpls/status/LibProducerGrState.h"
#include "platform/mpls/writer/LfibWriter.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/ReviewQueue.h"

// From one record a FEC to the LFIB of a label source.
//
// A change arrives as a step of a FecConfig's changeNum, or as another label of a router behind the FEC, and does
// nothing but put the FEC into a queue. A task takes FEC after FEC out, reads everything anew (computeLfibForFec) and
// hands whole routes to the writer, one for each label that this router gives out for the FEC. A FEC leaves the LFIB
// - at once when its binding, its next hops or their labels go;
// - 5 s later when the routers behind its next hops are no longer known, since they often come back, or when a next hop
//   that TI-LFA protects loses its label.
//
// Many FECs get another next hop or router in slices of the event loop, and the labels of peers may go sooner. So while
// work waits upstream, a FEC that seems to have lost its way keeps its routes, for 5 s at most. It is reviewed again
// when that work is done.
//
// A FEC with a TI-LFA tunnel keeps its routes while FibSm holds it back (deferProtectedFecProcessing). If the IGP
// defers the FEC's route, it has its 5 s anew after that.
//
// A label belongs to the FEC that its route in the LFIB names. Another FEC that claims it waits in LabelConflicts, and
// is reviewed as soon as the label is free.
//
// A FEC for which TI-LFA has chosen a repair path sends its packets into a tunnel with two vias, the FEC's own and the
// repair path (FecRepairs). The FecConfig holds the tunnel. The repair path's labels depend on one more router, the Q
// node.
//
// Sources over whose paths other agents may route also have FecTunnels. All else here is the same for every protocol,
// but for what LfibGenTraits allows a source to do.

namespace MplsAgent {

// Makes the label routes of one label source.
//
// At its start, the LFIB may hold routes of an earlier LfibGenSm. When it ends, its own routes stay there, but the
// FecConfigs release their TI-LFA tunnels, unless a successor has taken over.
class LfibGenSm : public Kiv::StateMachine {
 public:
  // `tunnels` is null for a source that publishes no tunnels, libGrState for one that no graceful restart waits for.
  // `upstream` counts the work of the machines that write the FecConfigs and their next hops, and of those that make an
  // IGP's labels. LfibGenFecIdInfoSm needs none.
  LfibGenSm(Ptr<const LfibGenConfig> config, Ptr<FecConfigMap> fecConfigMap,
            Ptr<const Mpls::ExtraForwardingInfo> extraForwardingInfo,
            Ptr<const Routing::Hardware::Status> routingHwStatus, Ptr<Zok::TaskScheduler> scheduler,
            Ptr<Mpls::LfibWriter> lfibWriter, Ptr<FecTunnels> tunnels, Ptr<Mpls::LibProducerGrState> libGrState,
            std::vector<Ptr<const Zok::Backlog>> upstream = {});

 protected:
  using Fec = Mpls::FwdEqvClass;
  using InLabels = Kiv::SmallSet<Zonet::MplsLabel, 2>;

  void handleInitialized() override;
  void scheduleRouteReview(const Fec& fec);
  void scheduleAllRoutes();

  // LfibGenFecIdInfoSm overrides isDownstreamLsr() and addOrRemoveLfibForFec(), as it reads the vias from a FecIdInfo.
  // isDownstreamLsr() says whether a via of the FEC leads to the router. addOrRemoveLfibForFec() reads the vias, then
  // calls addLfibForFec(), processRouteDelayedDelete() or removeLfibForFec().
  virtual bool isDownstreamLsr(const FecConfig& fecConfig, const Mpls::RouterId& router) const;
  virtual void addOrRemoveLfibForFec(FecConfig& fecConfig, const InLabels& inLabels);
  void addLfibForFec(FecConfig& fecConfig, const InLabels& inLabels, const FecVias& vias);
  static bool hasLostProtectedHop(const FecConfig& fecConfig);
  void processRouteDelayedDelete(const Fec& fec, const InLabels& inLabels);
  void removeLfibForFec(const Fec& fec, const InLabels& inLabels);

  const Ptr<const LfibGenConfig> config_;
  const Ptr<FecConfigMap> fecConfigMap_;

 private:
  void handleDelete() override;
  void watchPeers(const Ptr<Mpls::LabelBindingTableColl>& peers);
  void watchFlexAlgoColors();
  void handleAdopted();
  void handlePeerLabel(const Mpls::RouterId& router, const Fec& fec);
  void handleFlexAlgoColor(FlexAlgo::AlgoId algo);
  void handleDueDeletions();
  bool upstreamBusy() const;
  void handleUpstream();
  bool allDone() const;
  void cancelDelayedDelete(const Fec& fec);
  void updateTunnelTableSeqNum();

  void reviewFec(const Fec& fec);
  void computeLfibForFec(const Fec& fec, const Ptr<FecConfig>& fecConfig);
  bool allowLfibForFec(const Fec& fec) const;
  void publishTunnel(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool mayOptimize, bool ucmp);
  void computeLfibForPopAndLookupRoute(FecConfig& fecConfig, const InLabels& inLabels);

  bool isExternalFecSupported() const;
  bool isUcmpEligibleFec(const FecConfig& fecConfig) const;
  bool takesEntropyLabel(const Fec& fec) const;

  static InLabels inLabelsOf(const FecConfig::LabelStacks& stacks);
  bool addOwnerMappings(const Fec& fec, Zonet::MplsLabel label);
  void removeRoute(const Fec& fec, Zonet::MplsLabel label);
  bool isPublished(const Fec& fec, const InLabels& inLabels) const;
  bool isFree(Zonet::MplsLabel label) const;
  void stopWaiting(const Fec& fec, Zonet::MplsLabel label);
  void formerLabelsIs(const Fec& fec, const FecConfig::LabelStacks& stacks);

  const Ptr<const Mpls::ExtraForwardingInfo> extraForwardingInfo_;
  const Ptr<const Routing::Hardware::Status> routingHwStatus_;
  const Ptr<Mpls::LfibWriter> lfibWriter_;
  const Ptr<FecTunnels> tunnels_;
  const Ptr<Mpls::LibProducerGrState> libGrState_;
  const Mpls::LFib::Source source_;
  const LfibGenTraits& traits_;
  const std::vector<Ptr<const Zok::Backlog>> upstream_;

  bool initialized_ = false;
  // Labels that a FEC had since its last review. The LFIB may still hold routes for them.
  Kiv::Map<Fec, InLabels> formerLabels_;
  std::bitset<UINT8_MAX + 1> recolored_;  // the algorithms with a new colour, whose FECs a walk puts into the queue
  Kiv::Set<Fec> undecided_;               // reviewed again when no work waits upstream any more
  OrderedTimeFecColl routeDelayedDelete_;
  Zok::WorkTask deletionTimer_;
  LabelConflicts conflicts_;
  Zok::WalkQueue walks_;
  Zok::ReviewQueue<Fec> routeReview_;
};

}  // namespace MplsAgent
