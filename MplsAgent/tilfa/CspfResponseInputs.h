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
  Kiv::Ptr<Zok::TaskScheduler> scheduler;
  Zonet::AddressFamily af{};
  Kiv::Ptr<const Mpls::Config> mplsConfig;
  Kiv::Ptr<const Memtab::SegmentRouting::Status> srMemtabStatus;
  Kiv::Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus;
  Kiv::Ptr<Memtab::SegmentRouting::ProtectedSegment> srProtectedSegment;  // shared with the other family
  Kiv::Ptr<const SrIgpContext> srIgpCtx;
  Kiv::Ptr<const Cspf::Status> cspfStatus;
  Kiv::Ptr<FecConfigMap> fecConfigMap;
  Kiv::Ptr<const FecIdInfoTable> fecIdInfoTable;
  Kiv::Ptr<const PrefixAlgoKeyPathKeyMapper> prefixAlgoKeyPathKeyMapper;
  Kiv::Ptr<PqStatus> pqStatus;
  Kiv::Ptr<const AdjSegmentKeyPathKeyMapper> adjSegmentKeyPathKeyMapper;
  Kiv::Ptr<AdjSegmentKeyRepairViaMap> adjSegmentKeyRepairViaMap;
  Kiv::Ptr<RouterToNodeSegmentMapPerAlgo> routerToNodeSegmentMapPerAlgo;
  Kiv::Ptr<const MvConfigMemtabTable> mvConfigMemtabTable;
  Kiv::Ptr<PeerBindingTableRequests> plbtRequests;
  Kiv::Ptr<const Routing::Hardware::Status> routingHwStatus;  // has published its label-stack size

  bool operator==(const CspfResponseInputs&) const = default;
};

}  // namespace MplsAgent::TiLfa
