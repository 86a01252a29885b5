#pragma once
#include "MplsAgent/state/FecConfig.h"
#include "MplsAgent/state/LfibGenConfig.h"
#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/mpls/types/Via.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Publishes the label-switched paths of a label source as tunnels, so that other agents can route over them. The
// tunnels go when the machine ends.
//
// A FEC keeps the id of its tunnel, also while it has no tunnel. The tunnel tables outlive the agent, and after a
// restart FECs get the ids that they had before. A tunnel of an earlier run that has not been published again a minute
// after the start, or after the SweepGate has opened, is removed.
//
// The sources of an IGP's IPv4 and IPv6 segments share their tables. Each looks after the tunnels of its family.
class FecTunnels final : public Kiv::StateMachine {
 public:
  using Fec = Mpls::FwdEqvClass;
  struct Output {
    Ptr<Tunnel::TunnelTable::IgpTunnelTable> table;
    Ptr<MplsHelper::SrTunnelIdxAllocator> idxAlloc;
  };

  // flexAlgo is for FECs of flexible algorithms: without a table in it, these have no tunnels.
  FecTunnels(Mpls::LFib::Source source, Output prefix, Output flexAlgo, Ptr<const FlexAlgo::Config> flexAlgoConfig,
             const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate);

  // Takes over the tunnels that an earlier run has published, in walks that it adds to `walks`, and then calls done().
  // publish() and withdraw() may not be called before that.
  void adopt(Zok::WalkQueue& walks, std::function<void()> done);
  // Publishes the FEC's tunnel over the vias of viaSet, which must not be empty. ucmp: traffic is shared by the vias'
  // weights. entropyLabel: the routers behind the vias take an entropy label.
  void publish(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool ucmp, bool entropyLabel);
  void withdraw(const Fec& fec);
  bool publishes(const Fec& fec) const;
  // How many changes the table of the plain prefixes has seen.
  uint64_t sequence() const { return prefix_.table->entryControl().sequence(); }

  struct Color {
    uint32_t color = 0;
    bool colorDefined = false;
  };
  // The colour that publish() writes for a FEC of the algorithm. When it changes, LfibGenSm publishes these FECs again.
  Color flexAlgoColorForAlgo(FlexAlgo::AlgoId algo) const;

 private:
  using TunnelId = Tunnel::TunnelTable::TunnelId;
  using Entry = Tunnel::TunnelTable::IgpTunnelTableEntryBase;
  struct FecTunnel {
    Fec fec;
    bool published = false;  // by this run
    TunnelId id;
    const Fec& key() const { return fec; }
  };

  void handleInitialized() override {}
  void handleDelete() override;
  void handleCleanupTimer();
  void adopt(const Entry& entry);
  static Fec fecOf(const Entry& entry);

  bool isLdp() const { return kind_ == LfibGenTraits::Tunnels::ldp; }
  const char* protocol() const { return isLdp() ? "LDP" : "SR"; }
  const Output& outputFor(const Fec& fec) const { return fec.fecType() == Mpls::FecType::prefix ? prefix_ : flexAlgo_; }
  bool isOurs(const TunnelId& id) const { return id.isIpv6() == (kind_ == LfibGenTraits::Tunnels::srV6); }
  TunnelId newTunnelId(const Fec& fec) const;

  const LfibGenTraits::Tunnels kind_;
  const Output prefix_, flexAlgo_;
  const Ptr<const FlexAlgo::Config> flexAlgoConfig_;
  Kiv::Collection<FecTunnel> mplsFecToTunnelId_;
  Zok::SweepTimer cleanupTimer_;
  Zok::WalkQueue cleanup_;
};

// Null for a source that publishes no tunnels.
Ptr<FecTunnels> fecTunnelsFactory(Mpls::LFib::Source source, const LfibGenConfig& config,
                                  const Ptr<Tunnel::TunnelTable::LdpTunnelTable>& ldpTunnelTable,
                                  const Ptr<Zok::TaskScheduler>& scheduler,
                                  const Ptr<Zok::SweepGate>& sweepGate = nullptr);

}  // namespace MplsAgent
