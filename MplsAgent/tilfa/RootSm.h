#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/FecIdInfoTable.h"
#include "MplsAgent/state/SrContext.h"
#include "MplsAgent/tilfa/CspfClient.h"
#include "platform/kiv/Rerun.h"
#include "platform/mpls/config/Config.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/zok/TaskScheduler.h"

// TI-LFA: a backup for the next hop of a segment, ready in the hardware before the link or the neighbour fails.
//
// The routers on the way don't know of the failure yet and would send the packet back. So the backup names its path in
// segments: to the P node, which the new next hop reaches without the failed element; from there link by link to the Q
// node, whose own shortest paths avoid it. Finding P and Q is the work of another agent, the CSPF service.
//
//   protected segments ─► CspfRequestSm ─► requests ─► CSPF service ─► answers and their results
//                              │                                              │
//                              └─► who asked what (PathKeyMapper) ─► CspfResponseSm ─► repair vias (PqStatus)
//                                                                             └──────► each segment's choice
//
// A changed segment, adjacency or neighbour queues the segments concerned; their requests follow in slices of the event
// loop. Equal requests are written once. An answer counts only while it repeats the sequence number of the request.
//
// Answers become label stacks, and each segment chooses among its repairs (CspfResponseSm.h). The choice wakes the
// generator of the segment's route (lfibgen/ for prefixes, sr/ for adjacencies), which leads the route into a tunnel
// with both next hops (state/DedupTunnelTable.h).
//
// Nothing waits for TI-LFA: a route is published without a backup, and again when it has one. SrIgpTiLfaSm says when
// all this runs for an IGP.

namespace MplsAgent::TiLfa {

class CspfRequestSm;
class CspfResponseSm;
class MvConfigMemtabTable;
class TopoDbExportSm;

// The FECs of an IGP's prefix segments of one address family. Both null when the IGP doesn't have that family.
struct PrefixFecs {
  Ptr<FecConfigMap> fecConfigMap;
  Ptr<const FecIdInfoTable> fecIdInfoTable;
  bool operator==(const PrefixFecs&) const = default;
};

// What TI-LFA needs of the device, whatever the IGP.
struct Surroundings {
  Ptr<Kiv::EntityManager> entityManager;  // of the shared memory
  Ptr<Zok::TaskScheduler> scheduler;
  Ptr<const Mpls::Config> mplsConfig;
  Ptr<const Routing::Hardware::Status> routingHwStatus;
  Ptr<Kiv::Dir> cspfClientDir;
  Ptr<const Kiv::Dir> topoDbExportDir;
  bool operator==(const Surroundings&) const = default;
};

// TI-LFA for one IGP. An address family has a CspfRequestSm while the IGP wants fast reroute for it, and a
// CspfResponseSm once the hardware has also published how many labels it can put on a packet.
class RootSm final : public Kiv::StateMachine {
 public:
  RootSm(Surroundings surroundings, Ptr<SrIgpContext> srIgpCtx, PrefixFecs v4, PrefixFecs v6);
  ~RootSm() override;

 private:
  struct Family {
    Zonet::AddressFamily af;
    PrefixFecs fecs;
    Ptr<MvConfigMemtabTable> mvConfigMemtabTable;
    Ptr<TopoDbExportSm> topoDbExportSm;
    uint32_t highestSeq = 0;  // of the requests that have been withdrawn
    Ptr<const Cspf::Status> cspfStatus;
    Ptr<CspfRequestSm> cspfRequestSm;
    Ptr<CspfResponseSm> cspfResponseSm;
    bool ending = false;  // fast reroute has gone off: no new CspfRequestSm until endedTask_ has run
  };

  void handleInitialized() override;
  void handleDelete() override;
  void update();
  void handleFrrEnabled(Family& family);
  void enable(Family& family);
  void disable(Family& family);
  void maybeInstantiateResponseSm();

  const Surroundings surroundings_;
  const Ptr<SrIgpContext> srIgpCtx_;
  const CspfClient cspfClient_;
  Family v4_, v6_;
  Kiv::Rerun updateRun_;
  Zok::WorkTask endedTask_;
};

// Withdraws what an earlier run of the agent has published for an IGP that has no RootSm.
void withdrawLeftovers(const Surroundings& surroundings, Cspf::IgpSource igp,
                       Memtab::SegmentRouting::ProtectedSegment& protectedSegment);

}  // namespace MplsAgent::TiLfa
