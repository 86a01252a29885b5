#pragma once
#include "MplsAgent/fec/FecSieve.h"
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/LfibGenConfig.h"
#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/FanOut.h"

// From label bindings and next hops to one record a FEC, for each label source.
//
// The source's local label binding table decides which FECs there are: FecConfigSm makes a FecConfig for each binding,
// and removes it with the binding. FibSm or a machine of sources/ resolves the FEC's route and writes its next hops
// into viaAllIntf. Each next hop wakes FecConfigSm, which
// - adds it to `via` while MPLS is on at its interface,
// - looks up the router behind it; these routers are downstreamLsr,
// - and notes whether one of these routers has sent a label: downstreamLsrMappingAvail.
// A change of a peer's binding wakes FecConfigSm too. It keeps in mappedLsr those of downstreamLsr that have sent a
// label, and ignores a FEC that the local table doesn't bind. All this happens inside the notice of the change, and
// raises changeNum. That puts the FEC into the queue of LfibGenSm, which makes its label routes anew later, once for
// all changes until then.
//
// What concerns many FECs at once is done in slices of the event loop: the start, an exchanged binding table, a change
// of the router behind a next hop or of MPLS on an interface. Until its turn, a FEC keeps its former state.
//
// For LDP, FecForwardingInfoSm and EntropyLabelSm publish whether the next routers of a FEC take an entropy label.
// DownstreamMappingAvailSm publishes for which sources a next router has sent a label for a FEC.

namespace MplsAgent {

// Keeps the FecConfigs of a label source.
//
// A source with a requiredFlag (LfibGenTraits) shares a large local binding table with other sources, but makes routes
// only for bindings that have the flag. To save memory, it has a FecConfig only for these, and for FECs for which one
// of its peers has sent a label: DownstreamMappingAvailSm tells other agents of that label, and they set the flag only
// afterwards.
//
// Makes and removes no FecConfig before config->intfIpToId() is set, nor while there is no local label binding table.
// All FecConfigs stay when the machine ends.
class FecConfigSm final : public Kiv::StateMachine {
 public:
  FecConfigSm(Ptr<const LfibGenConfig> config, Ptr<FecConfigMap> fecConfigMap,
              Ptr<const Mpls::RoutingInfo> mplsRoutingInfo, const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using Fec = Mpls::FwdEqvClass;

  void handleInitialized() override;
  void followLocalTable(const Ptr<Mpls::LabelBindingTable>& table);
  void followPeerTables(const Ptr<Mpls::LabelBindingTableColl>& peers);
  void handleIntfIpToIdTable();
  void handleAllFecs();

  void handleFecLocal(const Fec& fec);
  bool isWanted(const Mpls::FecLabelSet& binding) const;
  void handleFecLocalLabel(const Fec& fec, const Mpls::MplsDynamicLabelStack& stack);
  void handleFecAllLocalLabel(FecConfig& fecConfig);
  void handleFecConfig(FecConfig& fecConfig);
  void handleMetricPref(const Fec& fec);

  void handleViaAllIntfForVia(const Fec& fec, const Mpls::FibVia& via);
  Mpls::RouterId routerBehind(const Mpls::FibVia& via) const;
  void handleViaAdd(FecConfig& fecConfig, const Mpls::FibVia& via);
  void handleViaDel(FecConfig& fecConfig, const Mpls::FibVia& via);
  void handleMplsIntf(Zonet::IntfId intf);
  void handleLsrIntfIp(const Zonet::IpGenAddr& address);
  void remapVias(const Zonet::IpGenAddr& address, const Fec& fec);

  void handlePeerMplsLabel(const Mpls::RouterId& router, const Fec& fec);
  void catchUpWithRouters(FecConfig& fecConfig);
  bool peerBinds(const Mpls::RouterId& router, const Fec& fec) const;
  bool updateMappedLsr(const Mpls::RouterId& router, FecConfig& fecConfig);
  void handlePeerTable(FecConfig& fecConfig);
  bool calcDownstreamLsrMappingAvail(FecConfig& fecConfig);

  const Ptr<const LfibGenConfig> config_;
  const Ptr<FecConfigMap> fecConfigMap_;
  const Ptr<const Mpls::RoutingInfo> mplsRoutingInfo_;
  bool Mpls::FecLabelSetFlags::*const requiredFlag_;
  FecSieve boundByPeers_;  // FECs that a peer has bound; filled only for a source with a requiredFlag_
  // The FECs whose routes lead to each next hop.
  const Ptr<Kiv::Relation<Zonet::IpGenAddr, Fec>> nextHopFecs_ = Lumo::make<Kiv::Relation<Zonet::IpGenAddr, Fec>>("");
  bool initialized_ = false;
  Zok::WalkQueue walks_;
  Zok::FanOut<Zonet::IpGenAddr, Fec> changedNextHops_;
};

}  // namespace MplsAgent
