#pragma once
#include <string>

#include "MplsAgent/state/DedupTunnelTable.h"
#include "MplsAgent/state/LfibNumbers.h"
#include "MplsAgent/state/PeerBindingTableRequests.h"
#include "MplsAgent/state/RouterToNodeSegment.h"
#include "MplsAgent/state/SrIgpMplsSource.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "platform/mpls/sr/Status.h"
#include "platform/srstatus/Status.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/SrTunnelIdxAllocator.h"
#include "platform/zok/Backlog.h"

namespace MplsAgent {

// What the machines that work for one IGP's segment routing share, from its set-up to its end. Its SrIgpSm fills
// it; all others only read it, and write into the tables that it names.
class SrIgpContext final : public Kiv::Entity {
 public:
  SrIgpContext(const SrIgpMplsSource& mplsSource, Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus)
      : mplsSource_(mplsSource), igpName_(mplsSource.igpName), srCorestoreStatus_(std::move(srCorestoreStatus)) {}

  const SrIgpMplsSource& mplsSource() const { return mplsSource_; }
  const std::string& igpName() const { return igpName_; }
  const Ptr<const Mpls::SegmentRouting::Status>& srCorestoreStatus() const { return srCorestoreStatus_; }
  const Ptr<PeerBindingTableRequests>& plbtRequests() const { return plbtRequests_; }
  // What TI-LFA has found for an address family: empty while that has no fast reroute, never null.
  const Ptr<TiLfa::PqStatus>& pqStatus(Zonet::AddressFamily af) const { return repairs(af).pqStatus; }
  const Ptr<TiLfa::AdjSegmentKeyRepairViaMap>& adjSegmentKeyRepairViaMap(Zonet::AddressFamily af) const {
    return repairs(af).adjSegments;
  }
  const Ptr<TiLfa::RouterToNodeSegmentMapPerAlgo>& routerToNodeSegmentMapPerAlgo(Zonet::AddressFamily af) const {
    return repairs(af).nodeSegments;
  }

  KIV_VALUE(Ptr<const Memtab::SegmentRouting::Status>, srMemtabStatus)
  KIV_VALUE(Ptr<Memtab::SegmentRouting::ProtectedSegment>, srProtectedSegment)
  KIV_VALUE(Memtab::Fib::Adjacencies, adjacencies)

  // The label binding tables, llbt of this router, plbt of its peers; OSPF has none for IPv6. The backlog counts the
  // work on them.
  KIV_MAP(Zonet::AddressFamily, Ptr<Mpls::LabelBindingTable>, llbt)
  KIV_MAP(Zonet::AddressFamily, Ptr<Mpls::LabelBindingTableColl>, plbt)
  KIV_VALUE(Ptr<Zok::Backlog>, labelBindingBacklog)
  // The routes of the adjacency segments.
  KIV_MAP(Zonet::AddressFamily, Ptr<Mpls::LfibStatus>, adjLfib)
  KIV_VALUE(Ptr<Tunnel::TunnelTable::SrTunnelTableBase>, srTunnelTable)
  KIV_VALUE(Ptr<MplsHelper::SrTunnelIdxAllocator>, srTunnelIdxAlloc)
  // Null for an IGP without flexible algorithms.
  KIV_VALUE(Ptr<Tunnel::TunnelTable::FlexAlgoTunnelTable>, flexAlgoTunnelTable)
  KIV_VALUE(Ptr<MplsHelper::SrTunnelIdxAllocator>, flexAlgoTunnelIdxAlloc)

  // The bindings by which proxy segments of both families are popped by default. They are there while the flag is set.
  KIV_VALUE(bool, srProxySegDefaultPopEnabled)
  KIV_VALUE(Ptr<Mpls::LabelBindingTable>, llbtProxySegDefaultPop)
  KIV_VALUE(Ptr<Mpls::LabelBindingTableColl>, plbtProxySegDefaultPop)
  KIV_VALUE(Ptr<Zok::Backlog>, proxySegBacklog)

 private:
  struct Repairs {
    Ptr<TiLfa::PqStatus> pqStatus = Lumo::make<TiLfa::PqStatus>();
    Ptr<TiLfa::AdjSegmentKeyRepairViaMap> adjSegments = Lumo::make<TiLfa::AdjSegmentKeyRepairViaMap>();
    Ptr<TiLfa::RouterToNodeSegmentMapPerAlgo> nodeSegments = Lumo::make<TiLfa::RouterToNodeSegmentMapPerAlgo>();
  };
  const Repairs& repairs(Zonet::AddressFamily af) const { return af == Zonet::AddressFamily::ipv4 ? v4_ : v6_; }

  const Repairs v4_, v6_;
  const SrIgpMplsSource& mplsSource_;
  const std::string igpName_;
  const Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus_;
  const Ptr<PeerBindingTableRequests> plbtRequests_ = Lumo::make<PeerBindingTableRequests>();
};

// What the agent knows of segment routing.
class SrContext final : public Kiv::Entity {
  // By name, the IGPs whose segment routing is on. A context enters when it is set up, and leaves before its machines
  // end. An IGP that comes back has a new one.
  KIV_MAP(std::string, Ptr<SrIgpContext>, srIgpCtx)
  // The backup tunnels of all IGPs. It is there before the first context.
  KIV_VALUE(Ptr<TiLfa::DedupTunnelTable>, dedupTiLfaTunnelTable)
  // Numbers the vias in the LFIBs of adjacency segments. It too is there before the first context.
  KIV_VALUE(Ptr<LfibNumbers>, lfibNumbers)
};

}  // namespace MplsAgent
