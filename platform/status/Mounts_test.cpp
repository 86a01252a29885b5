/*
 * Checks that the paths in two tables, one for each store, can be mounted with the types they
 * name, and that write access is exclusive. For each store mountAll() makes a manager for the
 * agent "Mpls" and one for a second agent, then takes the rows in order: the first agent mounts
 * the path, then the second asks for it to read and to write. Reported lines are collected all the
 * while, since an unexpected one is a failure too.
 */
#include <gtest/gtest.h>

#include "platform/kiv/Cell.h"
#include "platform/kiv/EntityManager.h"
#include "platform/lumo/Report.h"

namespace {
using Kiv::Access;

struct Path {
  // Owned, since cell() builds some of the paths at run time; the types are literals, for which a
  // pointer will do.
  std::string path;
  const char* type;
  // Decides what a second writer gets in mountAll(): the entity where this is read, null where it
  // is write.
  Access access;  // of the MPLS agent
};
constexpr auto r = Access::read, w = Access::write;
// The tables call this while they are initialised, so a row holds the finished path. Whether a row
// uses it matters: the resolver status of mpls and mplsMulticast is in a cell, that of mplsLfibLdp
// is not.
std::string cell(const char* path) { return Cell::path(path, 0); }

// A directory stands before the paths below it, as "segmentrouting" before
// "segmentrouting/isis/default". The latter is in kMemtab too, with another type: a path names an
// entity only together with its store.
const std::vector<Path> kCorestore = {
    {"l3/config", "L3::Config", r},
    {"routing/mpls/config", "Mpls::Config", r},
    {"routing/mpls/status", "Mpls::Status", w},
    {"routing/hardware/mpls/capability", "Mpls::Hardware::Capability", r},
    {"routing/mpls/route/input/dynamic", "Kiv::Dir", r},
    {"routing/mpls/route/input/cli", "Mpls::RouteConfigInput", r},
    {"routing/mpls/vrfLabel/input/dynamic", "Kiv::Dir", r},
    {"routing/mpls/vrfLabel/input/cli", "Mpls::VrfLabelConfigInput", r},
    {"routing/mpls/multicast/vrfLabel/input/cli", "Mpls::VrfLabelConfigInput", r},
    {"routing/mpls/vrfLabel/qosMap/input/cli", "Mpls::VrfQosMapConfig", r},
    {"routing/hardware/mpls/qosMap/status", "Mpls::VrfQosMapHwStatus", r},
    {"routing/mpls/agentRuntimeStatus", "Mpls::MplsAgentRuntimeStatus", w},
    {"routing/mpls/lfibInfo", "Mpls::LfibInfo", w},
    {"routing/mpls/routingInfo/status", "Mpls::RoutingInfo", w},
    {"mpls/config/labelRequest", "Kiv::Dir", r},
    {"mpls/status", "Mpls::Api::Status", w},
    {"mpls/labelManagerStatus", "Mpls::Api::LabelManagerStatus", w},
    {"segmentrouting", "Kiv::Dir", r},
    {"segmentrouting/isis/default", "Mpls::SegmentRouting::Status", r},
    {"mpls/ldp/ldpStatusColl", "Ldp::LdpStatusColl", r},
    {"tunnel/static/config", "Tunnel::Static::Config", r},
    {"te/segmentrouting/srtepolicy/status", "SrTePolicy::Status", r},
    {"routing/hardware/route/status", "Routing::Hardware::RouteStatus", r},
    {"routing/hardware/status", "Routing::Hardware::Status", r},
    {"mpls/debug/lfib", "Mpls::LfibCorestoreStatus", r},
    {"mpls/staticMcast/lfib", "Mpls::LfibCorestoreStatus", r},
    {"l3/status/protocolAgentModelStatus", "L3::ProtocolAgentModelStatus", r},
    {"ip/status", "Ip::Status", r},
    {"ip6/status", "Ip6::Status", r},
    {"l3/nexthop-resolver/config/mpls", "Routing::NexthopConfig", w},
    {cell("l3/nexthop-resolver/status/mpls"), "Routing::NexthopStatus", r},
    {"l3/nexthop-resolver/config/mplsMulticast", "Routing::NexthopConfig", w},
    {cell("l3/nexthop-resolver/status/mplsMulticast"), "Routing::NexthopStatus", r},
    {"l3/nexthop-resolver/config/mplsLfibLdp", "Routing::NexthopConfig", w},
    {"l3/nexthop-resolver/status/mplsLfibLdp", "Routing::NexthopStatus", r},
    {"l3/nexthop-resolver/forwardingStatus", "Routing::NexthopResolverForwardingStatus", r},
    {"l3/ldp-over-rsvp-resolver/config/mplsLfibLdp", "Routing::NexthopConfig", w},
    {"l3/ldp-over-rsvp-resolver/status/mplsLfibLdp", "Routing::NexthopStatus", r},
    {"l3/ldp-over-rsvp-resolver/forwardingStatus", "Routing::NexthopResolverForwardingStatus", r},
    {"evpn/mplsConfig", "Evpn::MplsConfig", r},
    {"te/flexalgo/config", "FlexAlgo::Config", r},
    {"routing/config", "Routing::Config", r},
    {"routing6/config", "Routing6::Config", r},
    {"te/cspf/client", "Kiv::Dir", w},
    {"te/cspf/client/tilfaisis", "Cspf::Client", w},
    {cell("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable"), "Kiv::Dir", r},
    {cell("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable/default"), "Routing::Bgp::BgpPeerInfoStatusEntryTable", r},
    {"routing/topoDbExport", "Kiv::Dir", r},
    {"routing/topoDbExport/isis", "Routing::Topology::ExportPath", r},
    {cell("agent/startupStatus/Mpls"), "::Agent::StartupStatus", w},
    {cell("stage/switchover/progress"), "Stage::ProgressDir", r},
    {cell("stage/switchover/completionstatus"), "Stage::CompletionStatusDir", r},
    {cell("stageInput/switchover/Mpls"), "Stage::AgentConfig", r},
    {cell("stageAgentStatus/switchover/Mpls"), "Stage::AgentStatus", w},
};

// The FIB's adjacency tables are listed under both "status" and "unifiedStatus", because
// L3::Config::fecMode decides under which of them the FIB publishes. The agent reads the LFIBs
// that the protocols put in and writes those for decapsulation, transit and pseudowires; likewise
// it reads the segments of IS-IS and writes which of them are protected.
const std::vector<Path> kMemtab = {
    {"routing/status", "Memtab::Fib::RouteStatus", r},
    {"routing6/status", "Memtab::Fib6::RouteStatus", r},
    {"forwardingGen/status", "Memtab::FibGen::ForwardingStatus", r},
    {"forwardingGen/unifiedStatus", "Memtab::FibGen::ForwardingStatus", r},
    {"forwarding/status", "Memtab::Fib::ForwardingStatus", r},
    {"forwarding/unifiedStatus", "Memtab::Fib::ForwardingStatus", r},
    {"forwarding6/status", "Memtab::Fib6::ForwardingStatus", r},
    {"forwarding6/unifiedStatus", "Memtab::Fib6::ForwardingStatus", r},
    {"mpls/ldp/ldpBindingTables", "Ldp::LdpMemtab::LdpLabelBindingTable", r},
    {"mpls/labelBindingTables/ldp", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/labelBindingTables/bgpLu", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/labelBindingTables/bgpLuPlbt/1", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/prefixViaSetIndexInfo/bgplu", "Mpls::PrefixViaSetIndexInfo", r},
    {"mpls/l3ViaSetInfo/bgplu", "Mpls::L3ViaSetInfo", r},
    {"mpls/labelBindingTables/bgpLs", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/prefixViaSetIndexInfo/bgpLs", "Mpls::PrefixViaSetIndexInfo", r},
    {"mpls/l3ViaSetInfo/bgpLs", "Mpls::L3ViaSetInfo", r},
    {"vrf/vrfIdMapStatus", "Vrf::VrfIdMap::Status", r},
    {"routing/multicast/vpn/intfStatus", "Routing::Multicast::MvpnIntfStatus", r},
    {"mpls/protoLfibInputDir/bgpL2Evpn", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/bgpL3Vpn", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/rsvp", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/rsvpAlt", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/mldp", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/bgpLu", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/srtepolicy", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/srp2mp", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/gribi", "Mpls::LfibStatus", r},
    {"mpls/protoLfibInputDir/pseudowire", "Mpls::LfibStatus", r},
    {"mpls/decapLfib", "Mpls::LfibStatus", w},
    {"mpls/transitLfib", "Mpls::LfibStatus", w},
    {"mpls/pseudowireLfib", "Mpls::LfibStatus", w},
    {"mpls/evpnEthernetSegmentFilterLfib", "Mpls::LfibStatus", w},
    {"hardware/mpls/lfib", "Mpls::LfibHwStatus", r},
    {"mpls/decapLfibHwStatus", "Mpls::LfibHwStatus", w},
    {"mpls/systemLfibHwStatus", "Mpls::LfibHwStatus", w},
    {"routing/nexthopgroup/entrystatus", "NexthopGroup::EntryStatus", r},
    {"segmentrouting/isis/default", "Memtab::SegmentRouting::Status", r},
    {"segmentrouting/protectedSegments/isis/default", "Memtab::SegmentRouting::ProtectedSegment", w},
    {"mpls/labelBindingTables/isisV4", "CommonLibMemtab::LabelBindingTable", w},
    {"mpls/labelBindingTables/isisV6", "CommonLibMemtab::LabelBindingTable", w},
    {"mpls/labelBindingTables/ospf", "CommonLibMemtab::LabelBindingTable", w},
    {"te/cspf/config/vrf/default/ipv4/tilfaisis", "Cspf::Config", w},
    {"te/cspf/status/vrf/default/ipv4/tilfaisis", "Cspf::Status", r},
    {"routing/isis/microloopValidationConfig/ip/1/1/default", "Cspf::MicroloopValidationConfig", r},
};

// Each path gives the agent an entity of the type, and gives the same one to the agent at its other end; what this one
// writes nobody else may.
void mountAll(const std::string& store, const std::vector<Path>& paths) {
  const auto agent = Lumo::make<Kiv::EntityManager>(store, "Mpls");
  // Both managers must see one store, or the comparisons of pointers below could not hold.
  const auto other = agent->forAgent("Other");
  Lumo::ReportedLines lines;
  for (const auto& [path, type, access] : paths) {
    // Adds the path to the failure messages, as the expectations themselves do not show it.
    SCOPED_TRACE(path);
    const auto entity = agent->mount(path, type, access);
    // Mounting has to be silent. A failure here returns from mountAll() before the entity is
    // dereferenced and leaves out the remaining rows of this store; a later call for another store
    // still runs.
    ASSERT_EQ(lines.take(), std::vector<std::string>{});
    // The type was asked for by name, so nothing at compile time ties it to the entity.
    EXPECT_TRUE(Kiv::isOfType(*entity, type));
    // Compares pointers: the reader has to get the very same object, not an equal copy.
    EXPECT_EQ(other->mount(path, type, Access::read), entity);
    // "l3/config" is r, so the second agent may become its writer and gets the entity;
    // "routing/mpls/status" is w, so the place is taken and it gets null.
    EXPECT_EQ(other->mount(path, type, Access::write), access == r ? entity : nullptr);
    // Drops what the second agent's mounts have reported, or the check for silence would fail at
    // the next path.
    lines.take();
  }
}

TEST(Mounts, EveryPathOfTheAgentHasItsTypeAndItsWriter) {
  mountAll("Corestore", kCorestore);
  mountAll("Memtab", kMemtab);
}

}  // namespace
