#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/fib/FecId.h"
#include "platform/fib/FibVia.h"
#include "platform/kiv/Attributes.h"
#include "platform/kiv/value/SmallSet.h"
#include "platform/mpls/types/FwdEqvClass.h"

namespace MplsAgent {

// An adjacency of the FIB over which FECs of a label source are routed.
//
// Some sources keep the vias here, once for all those FECs, instead of in each FecConfig. Readers of the vias watch the
// change numbers: these also rise when the adjacency has changed in something else.
class FecIdInfo final : public Kiv::Entity {
 public:
  using Vias = Kiv::SmallSet<Mpls::FibVia, 1>;

  explicit FecIdInfo(Memtab::Fib::FecId fecId) : fecId_(fecId) {}
  KIV_KEY(Memtab::Fib::FecId, fecId)
  KIV_SET(Mpls::FwdEqvClass, route)
  // The vias that label routes could take, on any interface. FibFecIdInfoSm writes them.
  KIV_VALUE(Vias, viaAllIntf)
  KIV_VALUE(uint32_t, viaAllIntfChangeNum)
  // The members of viaAllIntf at whose interface MPLS is on. FecConfigCreationSm writes them.
  KIV_VALUE(Vias, via)
  KIV_VALUE(uint32_t, viaChangeNum)

 public:
  void viaAllIntfChangeNumInc(uint32_t steps) { viaAllIntfChangeNumIs(viaAllIntfChangeNum() + steps); }
  void viaChangeNumInc(uint32_t steps) { viaChangeNumIs(viaChangeNum() + steps); }
};

// Which FECs of a label source are routed over which adjacency. `fecId` has the adjacency of each FEC, and the
// adjacency's FecIdInfo lists the FEC in `route`. An adjacency without FECs has no FecIdInfo.
class FecIdInfoTable final : public Kiv::Entity {
  KIV_ENTRIES(FecIdInfo, fecIdInfo)
  KIV_MAP(Mpls::FwdEqvClass, Memtab::Fib::FecId, fecId)

 public:
  // The FEC is routed over this adjacency now; a default FecId means over none. Returns the adjacency's FecIdInfo if
  // this call has created it, else null.
  Ptr<FecIdInfo> routeIs(const Mpls::FwdEqvClass& fec, Memtab::Fib::FecId adjacency);
};

}  // namespace MplsAgent
