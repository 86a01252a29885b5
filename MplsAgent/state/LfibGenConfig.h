#pragma once
#include "MplsAgent/state/DedupTunnelTable.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/protocols/FlexAlgoConfig.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/SrTunnelIdxAllocator.h"

namespace MplsAgent {

// What one label source makes its label routes from. The set-up of the source (agent/) fills it; each input is null
// until then.
class LfibGenConfig final : public Kiv::Entity {
  KIV_VALUE(Ptr<Mpls::LabelBindingTable>, localLabelBindingTable)
  KIV_VALUE(Ptr<Mpls::LabelBindingTableColl>, peerLabelBindingTable)
  // Which router is behind a next hop. Once set, the table may be replaced, but is never null again.
  KIV_VALUE(Ptr<Mpls::IntfIpToRouterIdMappingTable>, intfIpToId)
  // The adjacencies of the FIB, where the next hops come from there.
  KIV_VALUE(Ptr<const Memtab::FibGen::ForwardingStatus>, forwardingGenStatus)
  // Where a source of segment routing publishes its tunnels, and who numbers them. The flexAlgo inputs
  // stay null for an IGP without flexible algorithms.
  KIV_VALUE(Ptr<Tunnel::TunnelTable::SrTunnelTableBase>, srTunnelTable)
  KIV_VALUE(Ptr<MplsHelper::SrTunnelIdxAllocator>, srTunnelIdxAlloc)
  KIV_VALUE(Ptr<Tunnel::TunnelTable::FlexAlgoTunnelTable>, flexAlgoTunnelTable)
  KIV_VALUE(Ptr<MplsHelper::SrTunnelIdxAllocator>, flexAlgoTunnelIdxAlloc)
  KIV_VALUE(Ptr<const FlexAlgo::Config>, flexAlgoConfig)
  // Where TI-LFA protects the source: the repair paths, and who makes tunnels of them.
  KIV_VALUE(Ptr<const TiLfa::PqStatus>, pqStatus)
  KIV_VALUE(Ptr<TiLfa::DedupTunnelTable>, dedupTiLfaTunnelTable)
  KIV_VALUE(bool, optimizeMplsTunnels, true)
  KIV_VALUE(bool, enableLfibOptimizations, true)
  KIV_VALUE(bool, entropyLabel)
};

}  // namespace MplsAgent
