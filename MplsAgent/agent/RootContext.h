/*
 * Gathers the shared entities that the agent mounts and the few objects that it makes for itself,
 * so that its machines get their inputs and outputs from one place. Most of the work is done by
 * default member initialisers, which run in the order of declaration: first the two Mounts, then
 * l3Config, whose content chooses the FIB's paths, then what is built upon them. A field moved
 * above one that it reads would still compile, but use it before it is set. Data comes in through
 * the const entities and leaves through the writable ones, above all the four LFIBs for the
 * hardware.
 */
#pragma once
#include "MplsAgent/state/LfibNumbers.h"
#include "MplsAgent/state/Status.h"
#include "platform/fib/ForwardingStatus.h"
#include "platform/fib/RouteStatus.h"
#include "platform/host/Mounts.h"
#include "platform/host/StagesHelper.h"
#include "platform/kiv/Cell.h"
#include "platform/kiv/system/Toggle.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/mpls/config/Config.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/mpls/config/VrfLabelConfig.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/mpls/hwstatus/LfibHwStatus.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/mpls/status/Status.h"
#include "platform/mpls/viaset/L3ViaSetInfo.h"
#include "platform/protocols/BgpPeerInfoStatus.h"
#include "platform/protocols/FlexAlgoConfig.h"
#include "platform/protocols/IpStatus.h"
#include "platform/protocols/LdpStatusColl.h"
#include "platform/protocols/SrTePolicyStatus.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"
#include "platform/routing/HardwareRouteStatus.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/routing/L3Config.h"
#include "platform/routing/MvpnIntfStatus.h"
#include "platform/routing/NexthopGroupStatus.h"
#include "platform/routing/ProtocolAgentModelStatus.h"
#include "platform/routing/RoutingConfig.h"
#include "platform/routing/VrfIdMap.h"
#include "platform/tunnel/IgpTunnelTable.h"
#include "platform/tunnel/StaticTunnelTable.h"
#include "platform/tunnel/TiLfaTunnelTable.h"
#include "platform/tunnel/TunnelTableMounter.h"
#include "platform/unread/Unread.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/IoctlDrv.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent {

// Whether the FIB's adjacencies of both families are in one table.
inline bool toggleFibGenMountPathEnabled() { return Kiv::getToggleState("FibGenMountPath", "RoutingLib.json"); }
// Whether BGP hands out labels for its links.
inline bool toggleBgpLsProducerBgpEpeEnabled() { return Kiv::getToggleState("BgpLsProducerBgpEpe", "RoutingLib.json"); }
// Whether a graceful restart waits for the label sources of IS-IS too.
inline bool toggleSrGrSSOToggleEnabled() { return Kiv::getToggleState("SrGrSSOToggle", "Tunnel.json"); }

// All that the agent works with: what it shares with other agents, and what the host gives it. Machines take from here
// what their constructors name.
//
// Each entity that the agent shares has a line here, and is mounted when the RootContext is made: a const one for
// reading, any other with this agent as its writer. No field is null, even if a store refuses the mount (see Mounts),
// but for the tables that a feature toggle leaves out.
struct RootContext final : Lumo::Object {
  // Only what has to come from the CAgent is set here. The initialisers at the fields do the rest,
  // and need agentName, corestore, memtab and backlog to be declared above them.
  explicit RootContext(const AgentBase::CAgent& agent)
      : agentName(agent.name()),
        corestore(agent.corestore()),
        memtab(agent.sharedMemory()),
        backlog(Lumo::make<Zok::Backlog>(agent.scheduler())),
        ioctlDrvInterface(agent.driver()) {}

  const std::string agentName;
  // read() and write() are given a path but no type; what they return is turned into the type of
  // the field. So a path and its field's type have to be changed together.
  const AgentBase::Mounts corestore, memtab;
  // Counts all work that waits in this agent, but not that of other agents on the same event loop.
  const Ptr<Zok::Backlog> backlog;
  // Taken from the backlog and not from the agent, so that work given to this scheduler is
  // counted. The two backlogs below are made on top of it, so their work counts in `backlog` as
  // well.
  const Ptr<Zok::TaskScheduler> scheduler = backlog->scheduler();
  // Parts of that work: the import of LDP's bindings, and what the merge and the split have to do.
  const Ptr<Zok::Backlog> ldpImportBacklog = Lumo::make<Zok::Backlog>(scheduler);
  const Ptr<Zok::Backlog> outputBacklog = Lumo::make<Zok::Backlog>(scheduler);
  // While this gate is closed, in a graceful restart, no SweepTimer removes what an earlier run has left.
  const Ptr<Zok::SweepGate> sweepGate = Lumo::make<Zok::SweepGate>();
  const Ptr<Zok::IoctlDrvInterface> ioctlDrvInterface;
  // Made here and not mounted, so it starts afresh with each RootContext, unlike the writable
  // entities, which can still hold what an earlier run wrote.
  const Ptr<Status> status = Lumo::make<Status>("mplsAgentStatus");

  // The device's configuration and its hardware.
  Ptr<const L3::Config> l3Config = corestore.read("l3/config");
  Ptr<const Mpls::Config> mplsConfig = corestore.read("routing/mpls/config");
  Ptr<Mpls::Status> mplsStatus = corestore.write("routing/mpls/status");
  Ptr<const Mpls::Hardware::Capability> hwCapability = corestore.read("routing/hardware/mpls/capability");
  // A directory names no single entity, so whoever uses it has to follow its entries; the CLI's
  // input, next to it, is one entity that can be watched directly.
  Ptr<const Kiv::Dir> mplsRouteConfigDir = corestore.read("routing/mpls/route/input/dynamic");
  Ptr<const Mpls::RouteConfigInput> cliMplsRouteConfig = corestore.read("routing/mpls/route/input/cli");
  Ptr<const Kiv::Dir> vrfLabelConfigDir = corestore.read("routing/mpls/vrfLabel/input/dynamic");
  Ptr<const Mpls::VrfLabelConfigInput> cliVrfLabelConfig = corestore.read("routing/mpls/vrfLabel/input/cli");
  Ptr<const Mpls::VrfLabelConfigInput> cliMcastVrfLabelConfig =
      corestore.read("routing/mpls/multicast/vrfLabel/input/cli");
  Ptr<const Mpls::VrfQosMapConfig> mplsVrfQosMapConfig = corestore.read("routing/mpls/vrfLabel/qosMap/input/cli");
  Ptr<const Mpls::VrfQosMapHwStatus> mplsVrfQosMapHwStatus = corestore.read("routing/hardware/mpls/qosMap/status");

  // What the agent says of itself.
  Ptr<Mpls::MplsAgentRuntimeStatus> agentRuntimeStatus = corestore.write("routing/mpls/agentRuntimeStatus");
  Ptr<Mpls::LfibInfo> lfibInfo = corestore.write("routing/mpls/lfibInfo");
  Ptr<Mpls::RoutingInfo> mplsRoutingInfo = corestore.write("routing/mpls/routingInfo/status");
  Ptr<const Kiv::Dir> labelRequestDir = corestore.read("mpls/config/labelRequest");
  Ptr<Mpls::Api::Status> mplsApiStatus = corestore.write("mpls/status");
  Ptr<Mpls::Api::LabelManagerStatus> labelManagerStatus = corestore.write("mpls/labelManagerStatus");

  // The protocols, and the rest of the device.
  Ptr<const Kiv::Dir> srCorestoreDir = corestore.read("segmentrouting");
  Ptr<const Ldp::LdpStatusColl> ldpStatusColl = corestore.read("mpls/ldp/ldpStatusColl");
  Ptr<const Tunnel::Static::Config> cliStaticTunnelConfig = corestore.read("tunnel/static/config");
  Ptr<const SrTePolicy::Status> srTeStatus = corestore.read("te/segmentrouting/srtepolicy/status");
  Ptr<const Routing::Hardware::RouteStatus> routingHwRouteStatus = corestore.read("routing/hardware/route/status");
  Ptr<const Routing::Hardware::Status> routingHwStatus = corestore.read("routing/hardware/status");
  Ptr<const Mpls::LfibCorestoreStatus> debugLfib = corestore.read("mpls/debug/lfib");
  Ptr<const Mpls::LfibCorestoreStatus> staticMcastLfib = corestore.read("mpls/staticMcast/lfib");
  Ptr<const L3::ProtocolAgentModelStatus> protocolAgentModelStatus =
      corestore.read("l3/status/protocolAgentModelStatus");
  Ptr<const Ip::Status> ipStatus = corestore.read("ip/status");
  Ptr<const Ip6::Status> ip6Status = corestore.read("ip6/status");

  // What next-hop resolvers are asked, and what they answer.
  Ptr<Routing::NexthopConfig> nexthopConfig = corestore.write("l3/nexthop-resolver/config/mpls");
  // Cell::path() wraps the paths of the answers for mpls and mplsMulticast, but neither those of
  // their questions nor LDP's. Mind this when a pair is copied to make a new one.
  Ptr<const Routing::NexthopStatus> nexthopStatus = corestore.read(Cell::path("l3/nexthop-resolver/status/mpls", 0));
  Ptr<Routing::NexthopConfig> multicastNexthopConfig = corestore.write("l3/nexthop-resolver/config/mplsMulticast");
  Ptr<const Routing::NexthopStatus> multicastNexthopStatus =
      corestore.read(Cell::path("l3/nexthop-resolver/status/mplsMulticast", 0));
  Ptr<Routing::NexthopConfig> ldpNexthopConfig = corestore.write("l3/nexthop-resolver/config/mplsLfibLdp");
  Ptr<const Routing::NexthopStatus> ldpNexthopStatus = corestore.read("l3/nexthop-resolver/status/mplsLfibLdp");
  Ptr<const Routing::NexthopResolverForwardingStatus> nexthopResolverForwardingStatus =
      corestore.read("l3/nexthop-resolver/forwardingStatus");
  // LDP uses the same name, mplsLfibLdp, with a second resolver. Only the first parts of the path
  // tell the two apart, so take care not to read one resolver's answer to a question put to the
  // other.
  Ptr<Routing::NexthopConfig> ldpLdpOverRsvpNexthopConfig =
      corestore.write("l3/ldp-over-rsvp-resolver/config/mplsLfibLdp");
  Ptr<const Routing::NexthopStatus> ldpLdpOverRsvpNexthopStatus =
      corestore.read("l3/ldp-over-rsvp-resolver/status/mplsLfibLdp");
  Ptr<const Routing::NexthopResolverForwardingStatus> ldpOverRsvpNexthopResolverForwardingStatus =
      corestore.read("l3/ldp-over-rsvp-resolver/forwardingStatus");

  Ptr<const Evpn::MplsConfig> evpnMplsConfig = corestore.read("evpn/mplsConfig");
  Ptr<const FlexAlgo::Config> flexAlgoConfig = corestore.read("te/flexalgo/config");
  Ptr<const Routing::Config> routingConfig = corestore.read("routing/config");
  Ptr<const Routing6::Config> routing6Config = corestore.read("routing6/config");
  Ptr<Kiv::Dir> cspfClientDir = corestore.write("te/cspf/client");
  Ptr<const Kiv::Dir> bgpPeerInfoStatusDir =
      corestore.read(Cell::path("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable", 0));
  Ptr<const Kiv::Dir> topoDbExportDir = corestore.read("routing/topoDbExport");

  // How the agent starts, and the stages after a switchover.
  Ptr<::Agent::StartupStatus> startupStatus = corestore.write(Cell::path("agent/startupStatus/" + agentName, 0));
  Ptr<const Stage::ProgressDir> stageProgressDir = corestore.read(Cell::path("stage/switchover/progress", 0));
  Ptr<const Stage::CompletionStatusDir> stageCompletionStatusDir =
      corestore.read(Cell::path("stage/switchover/completionstatus", 0));
  Ptr<const Stage::AgentConfig> stageAgentConfig = corestore.read(Cell::path("stageInput/switchover/" + agentName, 0));
  Ptr<Stage::AgentStatus> stageAgentStatus = corestore.write(Cell::path("stageAgentStatus/switchover/" + agentName, 0));

  // The FIB.
  Ptr<const Memtab::Fib::RouteStatus> routeStatus = memtab.read("routing/status");
  Ptr<const Memtab::Fib6::RouteStatus> route6Status = memtab.read("routing6/status");
  // The toggle chooses between this one table and the two below it: when it is on, this one is
  // mounted and those are null; when it is off, it is the other way round. The three conditions
  // have to stay in step, or `adjacencies` gets tables of both layouts or none.
  Ptr<const Memtab::FibGen::ForwardingStatus> forwardingGenStatus =
      memtab.readIf(toggleFibGenMountPathEnabled(), fibPath("forwardingGen"));
  Ptr<const Memtab::Fib::ForwardingStatus> forwardingStatus =
      memtab.readIf(!toggleFibGenMountPathEnabled(), fibPath("forwarding"));
  Ptr<const Memtab::Fib6::ForwardingStatus> forwarding6Status =
      memtab.readIf(!toggleFibGenMountPathEnabled(), fibPath("forwarding6"));
  Memtab::Fib::Adjacencies adjacencies{forwardingGenStatus, forwardingStatus, forwarding6Status};
  Ptr<const NexthopGroup::EntryStatus> memtabNhgStatus = memtab.read("routing/nexthopgroup/entrystatus");

  // Label bindings, and the via sets of BGP.
  Ptr<const Ldp::LdpMemtab::LdpLabelBindingTable> ldpLabelBindingTable = memtab.read("mpls/ldp/ldpBindingTables");
  Ptr<const CommonLibMemtab::LabelBindingTable> ldpCommonLibLabelBindingTable =
      memtab.read("mpls/labelBindingTables/ldp");
  Ptr<const CommonLibMemtab::LabelBindingTable> bgpLuCommonLibLabelBindingTable =
      memtab.read("mpls/labelBindingTables/bgpLu");
  Ptr<const CommonLibMemtab::LabelBindingTable> bgpLuPeerCommonLibLabelBindingTable =
      memtab.read("mpls/labelBindingTables/bgpLuPlbt/1");
  // The way from a prefix to its next hops has two steps: this table leads from the prefix to the
  // index of a via set, and bgpLuL3ViaSetInfo has the via set itself. In Road_test.cpp up to 400
  // prefixes share index 41, so one changed via set moves them all.
  Ptr<const Mpls::PrefixViaSetIndexInfo> bgpLuPrefixViaSetIndexInfo = memtab.read("mpls/prefixViaSetIndexInfo/bgplu");
  Ptr<const Mpls::L3ViaSetInfo> bgpLuL3ViaSetInfo = memtab.read("mpls/l3ViaSetInfo/bgplu");
  // This table and the next two depend on one toggle and so are null together. A check of one
  // covers the others only as long as their conditions stay the same.
  Ptr<const CommonLibMemtab::LabelBindingTable> bgpLsCommonLibLabelBindingTable =
      memtab.readIf(toggleBgpLsProducerBgpEpeEnabled(), "mpls/labelBindingTables/bgpLs");
  Ptr<const Mpls::PrefixViaSetIndexInfo> bgpLsPrefixViaSetIndexInfo =
      memtab.readIf(toggleBgpLsProducerBgpEpeEnabled(), "mpls/prefixViaSetIndexInfo/bgpLs");
  Ptr<const Mpls::L3ViaSetInfo> bgpLsL3ViaSetInfo =
      memtab.readIf(toggleBgpLsProducerBgpEpeEnabled(), "mpls/l3ViaSetInfo/bgpLs");

  // Tunnels that the agent publishes.
  Ptr<Tunnel::TunnelTable::LdpTunnelTable> ldpTunnelTable = memtab.tunnels(TunnelTableIdentifier::ldp);
  Ptr<Tunnel::TunnelTable::StaticTunnelTable> staticTunnelTable = memtab.tunnels(TunnelTableIdentifier::staticMpls);
  Ptr<Tunnel::TunnelTable::TiLfaTunnelTable> tiLfaTunnelTable = memtab.tunnels(TunnelTableIdentifier::tiLfa);

  Ptr<const Vrf::VrfIdMap::Status> vrfIdMapStatus = memtab.read("vrf/vrfIdMapStatus");
  Ptr<const Routing::Multicast::MvpnIntfStatus> mvpnIntfStatus = memtab.read("routing/multicast/vpn/intfStatus");

  // LFIBs that other agents make.
  Ptr<const Mpls::LfibStatus> bgpL2EvpnLfib = memtab.read("mpls/protoLfibInputDir/bgpL2Evpn");
  Ptr<const Mpls::LfibStatus> bgpL3VpnLfib = memtab.read("mpls/protoLfibInputDir/bgpL3Vpn");
  Ptr<const Mpls::LfibStatus> rsvpLfib = memtab.read("mpls/protoLfibInputDir/rsvp");
  Ptr<const Mpls::LfibStatus> rsvpAltLfib = memtab.read("mpls/protoLfibInputDir/rsvpAlt");
  Ptr<const Mpls::LfibStatus> mldpLfib = memtab.read("mpls/protoLfibInputDir/mldp");
  Ptr<const Mpls::LfibStatus> bgpLuLfib = memtab.read("mpls/protoLfibInputDir/bgpLu");
  Ptr<const Mpls::LfibStatus> srTePolicyLfib = memtab.read("mpls/protoLfibInputDir/srtepolicy");
  Ptr<const Mpls::LfibStatus> srP2mpLfib = memtab.read("mpls/protoLfibInputDir/srp2mp");
  Ptr<const Mpls::LfibStatus> gribiLfib = memtab.read("mpls/protoLfibInputDir/gribi");
  Ptr<const Mpls::LfibStatus> pwLfibInput = memtab.read("mpls/protoLfibInputDir/pseudowire");

  // The LFIBs from which the hardware is programmed, and the status of what it has programmed.
  Ptr<Mpls::LfibStatus> decapLfib = memtab.write("mpls/decapLfib");
  // The content outlasts the agent: after a stop or a crash the routes are still there, and the
  // next run finds them. So it must not be taken for empty at the start, and what is left over may
  // go only once the new run knows what is still wanted.
  Ptr<Mpls::LfibStatus> transitLfib = memtab.write("mpls/transitLfib");
  Ptr<Mpls::LfibStatus> pseudowireLfib = memtab.write("mpls/pseudowireLfib");
  Ptr<Mpls::LfibStatus> evpnEthernetSegmentFilterLfib = memtab.write("mpls/evpnEthernetSegmentFilterLfib");
  // Reads the four fields above, so it has to come after them. The list is a second record of the
  // output LFIBs: one that is added above but not here stays out of LfibNumbers.
  const Ptr<LfibNumbers> lfibNumbers = Lumo::make<LfibNumbers>(std::initializer_list<Ptr<Mpls::LfibStatus>>{
      decapLfib, transitLfib, pseudowireLfib, evpnEthernetSegmentFilterLfib});
  // For the transit LFIB the status is written elsewhere and read here; for decapLfib the agent
  // writes it itself.
  Ptr<const Mpls::LfibHwStatus> transitLfibHwStatus = memtab.read("hardware/mpls/lfib");
  Ptr<Mpls::LfibHwStatus> decapLfibHwStatus = memtab.write("mpls/decapLfibHwStatus");
  Ptr<Mpls::LfibHwStatus> systemLfibHwStatus = memtab.write("mpls/systemLfibHwStatus");

 private:
  using TunnelTableIdentifier = Tunnel::TunnelTable::TunnelTableIdentifier;
  // Called while the object is still being made, so it may use only fields declared before the
  // FIB's tables; it reads l3Config, even when the toggle makes readIf() leave the table out,
  // since the argument is worked out first. With unified FECs "forwarding" becomes
  // "forwarding/unifiedStatus", otherwise "forwarding/status". The mode is read at that moment
  // only, so a later change does not move the mounts.
  std::string fibPath(const std::string& table) const {
    return table + (l3Config->fecMode() == L3::FecMode::unified ? "/unifiedStatus" : "/status");
  }
};

}  // namespace MplsAgent
