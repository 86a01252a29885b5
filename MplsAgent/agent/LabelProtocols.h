#pragma once
#include <map>

#include "MplsAgent/agent/RootContext.h"
#include "MplsAgent/state/DedupTunnelTable.h"
#include "MplsAgent/state/LabelBindings.h"
#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/kiv/Machines.h"
#include "platform/srstatus/Status.h"
#include "platform/tunnel/SrTunnelIdxAllocator.h"

namespace MplsAgent {

// What a label protocol offers to the label sources that use it. What it doesn't have is null.
struct ProtocolTables {
  bool operator==(const ProtocolTables&) const = default;

  LabelBindings bindings;
  // Counts the work on the bindings of an IGP, which this agent makes from its segments.
  Ptr<const Zok::Backlog> bindingBacklog;
  // The next hops of BGP.
  Ptr<const Mpls::PrefixViaSetIndexInfo> prefixViaSetIndexInfo;
  Ptr<const Mpls::L3ViaSetInfo> l3ViaSetInfo;
  // The routes of an IGP, where its tunnels are published, and who numbers them.
  Ptr<const Memtab::SegmentRouting::Status> srStatus;
  Ptr<Tunnel::TunnelTable::SrTunnelTableBase> srTunnelTable;
  Ptr<MplsHelper::SrTunnelIdxAllocator> srTunnelIdxAlloc;
  Ptr<Tunnel::TunnelTable::FlexAlgoTunnelTable> flexAlgoTunnelTable;
  Ptr<MplsHelper::SrTunnelIdxAllocator> flexAlgoTunnelIdxAlloc;
  // The repair paths of its address family, and who makes tunnels of them.
  Ptr<const TiLfa::PqStatus> pqStatus;
  Ptr<TiLfa::DedupTunnelTable> dedupTiLfaTunnelTable;
};

// What label sources depend on.
struct ProtocolStatus {
  // Nothing is on while MPLS is off.
  bool isOn(LabelProtocol protocol) const;

  bool mplsEnabled = false;  // MPLS routing is configured
  bool ldpEnabled = false;   // LDP runs in some VRF
  bool bgpEnabled = false;   // BGP has peers in the default VRF
  bool srTeEnabled = false;  // there are segment-routing policies
  // The IGPs that do segment routing. They fill their tables themselves.
  std::map<LabelProtocol, ProtocolTables> igps{};
};

// The tables of LDP, BGP labeled unicast and BGP link state, and the machines that fill them from what these protocols
// publish. Both are there while the protocol is on, whichever label sources use them.
class LabelProtocols {
 public:
  explicit LabelProtocols(Ptr<const RootContext> context) : ctx_(std::move(context)) {}

  // Brings them in line with the status. A protocol that stays on is left alone.
  void lfibGenSmSetup(const ProtocolStatus& status);
  // The tables of a protocol that is on. Those of an IGP come from the status.
  const ProtocolTables& tables(LabelProtocol protocol, const ProtocolStatus& status) const;

 private:
  struct Import {
    ProtocolTables tables{LabelBindings::empty()};
    Kiv::Machines machines;
  };
  // Ends the import of a protocol that is off. Returns the new import of one that has just gone on, whose machines the
  // caller starts; otherwise null.
  Import* update(LabelProtocol protocol, const ProtocolStatus& status);

  const Ptr<const RootContext> ctx_;
  std::map<LabelProtocol, Import> imports_;
};

}  // namespace MplsAgent
