#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "MplsAgent/state/FecIdInfoTable.h"
#include "MplsAgent/state/RepairStatus.h"
#include "MplsAgent/state/RouterToNodeSegment.h"
#include "MplsAgent/state/SrContext.h"
#include "MplsAgent/tilfa/PathKeyMapper.h"
#include "MplsAgent/tilfa/Topologies.h"
#include "platform/mpls/config/Config.h"
#include "platform/routing/HardwareStatus.h"

namespace MplsAgent::TiLfa {

// What the repairs of one IGP and address family are made from (const), and where they go. None is null.
struct CspfResponseInputs {
  Ptr<Zok::TaskScheduler> scheduler;
  Zonet::AddressFamily af{};
  Ptr<const Mpls::Config> mplsConfig;
  Ptr<const Memtab::SegmentRouting::Status> srMemtabStatus;
  Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus;
  Ptr<Memtab::SegmentRouting::ProtectedSegment> srProtectedSegment;  // shared with the other family
  Ptr<const SrIgpContext> srIgpCtx;
  Ptr<const Cspf::Status> cspfStatus;
  Ptr<FecConfigMap> fecConfigMap;
  Ptr<const FecIdInfoTable> fecIdInfoTable;
  Ptr<const PrefixAlgoKeyPathKeyMapper> prefixAlgoKeyPathKeyMapper;
  Ptr<PqStatus> pqStatus;
  Ptr<const AdjSegmentKeyPathKeyMapper> adjSegmentKeyPathKeyMapper;
  Ptr<AdjSegmentKeyRepairViaMap> adjSegmentKeyRepairViaMap;
  Ptr<RouterToNodeSegmentMapPerAlgo> routerToNodeSegmentMapPerAlgo;
  Ptr<const MvConfigMemtabTable> mvConfigMemtabTable;
  Ptr<PeerBindingTableRequests> plbtRequests;
  Ptr<const Routing::Hardware::Status> routingHwStatus;  // has published its label-stack size
};

}  // namespace MplsAgent::TiLfa
