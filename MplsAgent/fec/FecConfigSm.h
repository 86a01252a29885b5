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
// The source's local label binding table decides which FECs there are: FecConfigSm makes a FecConfig for each binding
// and takes it away with it. Others then resolve the FEC's route and write its next hops into viaAllIntf. Each of them
// wakes FecConfigSm, which
// - lets it into `via` while MPLS is on at its interface,
// - looks up the router behind it; these routers are downstreamLsr,
// - and tells whether one of them has sent a label: downstreamLsrMappingAvail.
// Peers' bindings come in from the other side, FEC by FEC, and end in mappedLsr; one for a FEC that the source doesn't
// bind ends at the first look-up. All of it happens inside the change that causes it. It leaves through changeNum, on
// which the label routes of the FEC are made anew, later and once for all changes until then.
//
// What concerns many FECs at once reaches them in slices: the start, another table, a change of the router behind a
// next hop or of MPLS on an interface. Until its turn, a FEC stands as before.
//
// For LDP, FecForwardingInfoSm and EntropyLabelSm say beside this whether the routers of a FEC take an entropy label.
// DownstreamMappingAvailSm tells other agents which sources have a label for a FEC.

namespace MplsAgent {

// Keeps the FecConfigs of a label source.
//
// A source that stitches only flagged bindings shares a large local table, of which it serves little. It has a record
// for a binding that has the flag, or for which one of its peers has a label: other agents hear of such a label before
// they set the flag. For any other FEC a record would lead to nothing.
//
// Does nothing before config->intfIpToId() is set: until then, records of an earlier run stay as they are. They also
// stay when the machine ends, and while there is no local label binding table.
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
  FecSieve boundByPeers_;  // kept where a flag is required
  // The FECs whose routes lead to each next hop.
  const Ptr<Kiv::Relation<Zonet::IpGenAddr, Fec>> nextHopFecs_ = Lumo::make<Kiv::Relation<Zonet::IpGenAddr, Fec>>("");
  bool initialized_ = false;
  Zok::WalkQueue walks_;
  Zok::FanOut<Zonet::IpGenAddr, Fec> changedNextHops_;
};

}  // namespace MplsAgent
