#pragma once
#include <memory>

#include "MplsAgent/state/DedupTunnelTable.h"
#include "platform/fib/FecId.h"
#include "platform/fib/FibVia.h"
#include "platform/kiv/value/Interned.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/bindings/FecLabelSet.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/routing/MetricPref.h"

namespace MplsAgent {

// What the label routes of one FEC of a label source are made from.
//
// LfibGenSm, which makes them, watches only changeNum here. So each change that the routes may depend on is followed by
// a step of that number. FecConfigSm takes the step for the vias, the metric and everything that it writes itself; any
// other writer takes it with changeNumInc().
//
// A source has up to a million FecConfigs, nearly all with one label and few vias. To save memory, hops_ keeps all that
// is known of a via in one place, and viaAllIntf(), via() and downstreamLsr() build their results as copies.
class FecConfig final : public Kiv::Entity {
 public:
  using LabelStacks = Mpls::FecLabelSet::Stacks;
  using Vias = Kiv::SmallArray<Mpls::FibVia, 1>;
  using Routers = Kiv::SmallSet<Mpls::RouterId, 1>;
  using RepairTunnel = Ptr<const TiLfa::DedupTunnel>;
  using Peers = Kiv::SmallSet<Kiv::Interned<Mpls::RouterId>, 2>;

  explicit FecConfig(const Mpls::FwdEqvClass& fec) : fwdEqvClass_(fec) {}

  KIV_KEY(Mpls::FwdEqvClass, fwdEqvClass)
  KIV_VALUE(uint32_t, changeNum)
  // The labels under which this router takes packets of the FEC.
  KIV_VALUE(LabelStacks, mplsLs)
  KIV_VALUE(Routing::MetricPref, metricPref)
  // The FIB adjacency of the FEC's route, where the vias come from the FIB.
  KIV_VALUE(Memtab::Fib::FecId, adjFecId)
  // Whether one of downstreamLsr is in mappedLsr.
  KIV_VALUE(bool, downstreamLsrMappingAvail)
  // The label routes take the label off and look the packet up in the IP routes: always, or only when the vias fail.
  KIV_VALUE(bool, popAndLookupRoute)
  KIV_VALUE(bool, backupPopAndLookupRoute)
  uint32_t mappedDownstream_ = 0;  // how many routers are in both mappedLsr and downstreamLsr; here it fills padding

 public:
  void changeNumInc(uint32_t steps) { changeNumIs(changeNum() + steps); }

  // mappedLsr: peers that have sent a label for the FEC. FecConfigSm keeps only those of downstreamLsr here: no other
  // matters, and to find them it would have to ask every peer for every FEC.
  KIV_NOTICES(Mpls::RouterId, mappedLsr)
  Peers mappedLsr() const;
  bool mappedLsrHas(const Mpls::RouterId& router) const;
  void mappedLsrIs(const Mpls::RouterId& router);
  void mappedLsrDel(const Mpls::RouterId& router);

  // viaAllIntf: the vias of the FEC's route, whether MPLS is on at their interfaces or not. The machine that finds the
  // source's next hops writes them: FibSm, LfibL3ViaSetInfoSm or FecConfigRouteSelectorSm.
  KIV_NOTICES(Mpls::FibVia, viaAllIntf)
  Vias viaAllIntf() const;
  bool viaAllIntfHas(const Mpls::FibVia& via) const;
  bool viaAllIntfLeadsTo(const Zonet::IpGenAddr& nextHop) const;
  void viaAllIntfIs(const Mpls::FibVia& via);
  bool viaAllIntfDel(const Mpls::FibVia& via);
  void viaAllIntfDelAll();

  // via: those of viaAllIntf where MPLS is on, each with the router behind it. FecConfigSm writes them.
  Vias via() const;
  bool viaHas(const Mpls::FibVia& via) const;
  void viaIs(const Mpls::FibVia& via, const Mpls::RouterId& router);
  bool viaDel(const Mpls::FibVia& via);
  // The router behind a member of `via`. The empty id while that router is not known, and for any other via.
  Mpls::RouterId viaRouterIdMapping(const Mpls::FibVia& via) const;

  // downstreamLsr: the known routers behind `via`, each once. It changes with them.
  KIV_NOTICES(Mpls::RouterId, downstreamLsr)
  Routers downstreamLsr() const;
  bool downstreamLsrHas(const Mpls::RouterId& router) const;
  // Whether one of them is in mappedLsr.
  bool downstreamLsrMapped() const { return mappedDownstream_ > 0; }

  // The FEC's protection by TI-LFA. Changes publish no notice. The repair path that was chosen, and when it was
  // computed:
  Cspf::Lfa::PqIdx repairPathIdx() const { return repair().pathIdx; }
  void repairPathIdxIs(Cspf::Lfa::PqIdx index) { repairIs(&Repair::pathIdx, index); }
  double repairPathLastUpdated() const { return repair().pathLastUpdated; }
  void repairPathLastUpdatedIs(double time) { repairIs(&Repair::pathLastUpdated, time); }
  // The tunnel that LfibGenSm has made of that path, and that this reference keeps in the tunnel table.
  const RepairTunnel& repairTunnel() const { return repair().tunnel; }
  void repairTunnelIs(RepairTunnel tunnel) { repairIs(&Repair::tunnel, std::move(tunnel)); }
  // The route of a FEC with such a tunnel has changed, and FibSm has yet to write the new vias. Until then LfibGenSm
  // leaves the label routes as they are, for they still need the tunnel.
  bool deferProtectedFecProcessing() const { return repair().deferred; }
  void deferProtectedFecProcessingIs(bool defer) { repairIs(&Repair::deferred, defer); }
  // FibSm still waits because the IGP defers that route.
  bool deferredByIgp() const { return repair().deferredByIgp; }
  void deferredByIgpIs(bool deferred) { repairIs(&Repair::deferredByIgp, deferred); }
  // The router behind a via is no longer known, but because of such a tunnel the via keeps it, until FibSm next reads
  // the FEC's route.
  bool keepsLostRouter() const { return repair().keepsLostRouter; }
  void keepsLostRouterIs(bool keeps) { repairIs(&Repair::keepsLostRouter, keeps); }

 private:
  struct Repair {
    Cspf::Lfa::PqIdx pathIdx = Cspf::Lfa::kNoPqIdx;
    bool deferred = false, deferredByIgp = false, keepsLostRouter = false;
    double pathLastUpdated = 0;
    RepairTunnel tunnel;
  };
  const Repair& repair() const {
    static const Repair kNone;
    return repair_ ? *repair_ : kNone;
  }
  template <class T>
  void repairIs(T Repair::*field, T value) {
    if (repair().*field == value) return;
    if (!repair_) repair_ = std::make_unique<Repair>();
    (*repair_).*field = std::move(value);
  }

  // A member of viaAllIntf, of via, or of both.
  struct Hop {
    [[no_unique_address]] Mpls::FibVia via;
    bool inRoute = false;
    bool usable = false;
    Kiv::Interned<Mpls::RouterId> router{};
  };

  // A member of downstreamLsr, of mappedLsr, or of both.
  struct Lsr {
    Kiv::Interned<Mpls::RouterId> router;
    uint32_t vias : 31 = 0;  // how many members of `via` lead to the router
    bool mapped : 1 = false;
  };

  Lsr lsr(Kiv::Interned<Mpls::RouterId> router) const;
  void lsrIs(const Lsr& now);
  // One via more, or fewer, leads to the router. Returns whether it has come into downstreamLsr or left it.
  bool countVia(Kiv::Interned<Mpls::RouterId> router, bool more);
  Hop* find(const Mpls::FibVia& via);
  const Hop* find(const Mpls::FibVia& via) const { return const_cast<FecConfig*>(this)->find(via); }
  Hop& findOrAdd(const Mpls::FibVia& via);
  void removeIfUnused(Hop& hop);

  Kiv::SmallArray<Hop, 1> hops_;    // in the order of their vias
  Kiv::SmallArray<Lsr, 1> lsrs_;    // in the order of their routers
  std::unique_ptr<Repair> repair_;  // null for a FEC that was never protected
};

}  // namespace MplsAgent
