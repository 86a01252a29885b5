/*
 * Holds the agent's mounts against two tables, one for each store of the host, where every row
 * gives a path, its type and the agent's access. One test has another agent take the opposite side
 * of every row, starts the agent, and then tries to write everywhere, so the tables must agree
 * with the agent in both type and access. The other test puts an entity of a foreign type in the
 * place of one row at a time, and checks what the agent reports and what still works after a
 * start, a restart and a switchover.
 */
#include <gmock/gmock.h>

#include <set>

#include "platform/lumo/Report.h"
#include "testbed/TestAgent.h"

namespace MplsAgent {
// Nobody expects it anywhere.
struct Stranger final : Kiv::Entity {};
}  // namespace MplsAgent

// Registers the type under its qualified name, so that the second test can mount it by the string
// "MplsAgent::Stranger".
KIV_TYPE(MplsAgent::Stranger)

namespace MplsAgent {
namespace {
using Kiv::Access;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

// Where the agent meets others.
struct Path {
  // A std::string and not a literal, because cell() builds some of the paths at run time.
  std::string path;
  // The type's name as mount() takes it. The second test also looks for it in the error line, so
  // it must be spelled as the agent spells it.
  const char* type;
  // Seen from the agent: `read` means that somebody else writes the entity, `write` that the agent
  // is its writer.
  Access access;
  bool atStart = true;  // else when it needs it
};
constexpr auto r = Access::read, w = Access::write;
// Stands as the fourth value of a row and sets atStart to false. Rows without it keep the default,
// true.
constexpr bool later = false;
// The path as it is for cell 0. The last check of the second test compares with a path made the
// same way, so both must go through here.
std::string cell(const char* path) { return Cell::path(path, 0); }

// Rows for corestore. The calls of cell() make this table run code during static initialization,
// so Cell::path() must work that early.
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
    {"segmentrouting/isis/default", "Mpls::SegmentRouting::Status", r, later},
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
    {"te/cspf/client/tilfaisis", "Cspf::Client", w, later},
    {cell("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable"), "Kiv::Dir", r},
    {cell("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable/default"), "Routing::Bgp::BgpPeerInfoStatusEntryTable", r,
     later},
    {"routing/topoDbExport", "Kiv::Dir", r},
    {"routing/topoDbExport/isis", "Routing::Topology::ExportPath", r, later},
    {cell("agent/startupStatus/Mpls"), "::Agent::StartupStatus", w},
    {cell("stage/switchover/progress"), "Stage::ProgressDir", r},
    {cell("stage/switchover/completionstatus"), "Stage::CompletionStatusDir", r},
    {cell("stageInput/switchover/Mpls"), "Stage::AgentConfig", r},
    {cell("stageAgentStatus/switchover/Mpls"), "Stage::AgentStatus", w},
};

// Rows for shared memory. A path means something only together with its store:
// segmentrouting/isis/default is in both tables, here as Memtab::SegmentRouting::Status and above
// as Mpls::SegmentRouting::Status.
const std::vector<Path> kMemtab = {
    {"routing/status", "Memtab::Fib::RouteStatus", r},
    {"routing6/status", "Memtab::Fib6::RouteStatus", r},
    {"forwardingGen/status", "Memtab::FibGen::ForwardingStatus", r},
    {"forwardingGen/unifiedStatus", "Memtab::FibGen::ForwardingStatus", r, later},
    {"forwarding/status", "Memtab::Fib::ForwardingStatus", r, later},
    {"forwarding/unifiedStatus", "Memtab::Fib::ForwardingStatus", r, later},
    {"forwarding6/status", "Memtab::Fib6::ForwardingStatus", r, later},
    {"forwarding6/unifiedStatus", "Memtab::Fib6::ForwardingStatus", r, later},
    {"mpls/ldp/ldpBindingTables", "Ldp::LdpMemtab::LdpLabelBindingTable", r},
    {"mpls/labelBindingTables/ldp", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/labelBindingTables/bgpLu", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/labelBindingTables/bgpLuPlbt/1", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/prefixViaSetIndexInfo/bgplu", "Mpls::PrefixViaSetIndexInfo", r},
    {"mpls/l3ViaSetInfo/bgplu", "Mpls::L3ViaSetInfo", r},
    {"mpls/labelBindingTables/bgpLs", "CommonLibMemtab::LabelBindingTable", r},
    {"mpls/prefixViaSetIndexInfo/bgpLs", "Mpls::PrefixViaSetIndexInfo", r},
    {"mpls/l3ViaSetInfo/bgpLs", "Mpls::L3ViaSetInfo", r},
    {"tunnel/tunnelTable/ldp", "Tunnel::TunnelTable::LdpTunnelTable", w},
    {"tunnel/tunnelTable/static", "Tunnel::TunnelTable::StaticTunnelTable", w},
    {"tunnel/tunnelTable/tiLfa", "Tunnel::TunnelTable::TiLfaTunnelTable", w},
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
    {"routing/nexthopgroup/entrystatus", "NexthopGroup::EntryStatus", r, later},
    {"segmentrouting/isis/default", "Memtab::SegmentRouting::Status", r, later},
    {"segmentrouting/protectedSegments/isis/default", "Memtab::SegmentRouting::ProtectedSegment", w, later},
    {"mpls/labelBindingTables/isisV4", "CommonLibMemtab::LabelBindingTable", w, later},
    {"mpls/labelBindingTables/isisV6", "CommonLibMemtab::LabelBindingTable", w, later},
    {"mpls/labelBindingTables/ospf", "CommonLibMemtab::LabelBindingTable", w, later},
    {"te/cspf/config/vrf/default/ipv4/tilfaisis", "Cspf::Config", w, later},
    {"te/cspf/status/vrf/default/ipv4/tilfaisis", "Cspf::Status", r, later},
    {"routing/isis/microloopValidationConfig/ip/1/1/default", "Cspf::MicroloopValidationConfig", r, later},
};

struct MountsTest : testing::Test {
  // Calls f with the store and the row, so that f needn't know which table a row comes from. The
  // stores belong to the given agent's host, so f sees what this agent has mounted.
  template <class F>
  static void forEach(LdpLabel& agent, F f) {
    for (const auto& path : kCorestore) f(*agent.host.corestore(), path);
    for (const auto& path : kMemtab) f(*agent.host.sharedMemory(), path);
  }
  // Collects the reported lines from before an agent exists until after it is gone. take() also
  // empties it, which lets the second test count the lines of each start alone.
  Lumo::ReportedLines errors;
};

// Needs both passes over the tables. The first finds a row that wrongly says `r`, since the
// agent's mount as a second writer would be refused and reported. The second finds a row that
// wrongly says `w`, since Other could then become the writer.
TEST_F(MountsTest, TheAgentReadsWhatOthersWriteAndAloneWritesTheRest) {
  LdpLabel agent;
  // Must come before the start: the agent then has to get along with a type and a writer that are
  // already there.
  forEach(agent, [](const Kiv::EntityManager& store, const Path& path) {
    EXPECT_TRUE(store.forAgent("Other")->mount(path.path, path.type, path.access == r ? w : r)) << path.path;
  });
  agent.start();
  EXPECT_THAT(errors.take(), IsEmpty());
  forEach(agent, [](const Kiv::EntityManager& store, const Path& path) {
    // Nobody has claimed such a path yet, so Other would get it and the comparison below would
    // fail. Rows marked `later` that the agent reads are still checked.
    if (path.access == w && !path.atStart) return;  // the agent's from when it is needed
    // A path has room for one writer. For mpls/status, which is `w`, Other's mount must give null,
    // so both sides are true. For l3/config, which is `r`, Other is the writer already and mounts
    // it again, so both sides are false.
    EXPECT_EQ(store.forAgent("Other")->mount(path.path, path.type, w) == nullptr, path.access == w) << path.path;
  });
  // Drops whatever the refused mounts above have reported. These refusals are expected.
  errors.take();
}

// Every start names the path, and the label gets to the hardware unless it needs just this one.
TEST_F(MountsTest, AnyRefusedMountLeavesTheRestOfTheAgentAtWork) {
  // The paths without which the route of label 100 doesn't come about. They must be spelled as in
  // the tables, for a path not found here counts as one that the label can do without.
  const std::set<std::string> onTheRoad = {
      "routing/mpls/config",         "mpls/ldp/ldpStatusColl", "l3/nexthop-resolver/status/mplsLfibLdp",
      "mpls/labelBindingTables/ldp", "mpls/transitLfib",       "l3/nexthop-resolver/forwardingStatus"};
  // Builds a new agent for each row, so that one refused mount is tested at a time. `central`
  // picks the store and must fit the table that the row is from.
  const auto startWithout = [&](bool central, const Path& path) {
    // The agent doesn't try such a mount as it starts, so the error line that works() waits for
    // wouldn't come.
    if (!path.atStart) return;
    SCOPED_TRACE(path.path);
    LdpLabel agent;
    agent.config->mplsRoutingIs(true);
    agent.ldpSays();
    agent.resolverSays();
    const auto& store = central ? agent.host.corestore() : agent.host.sharedMemory();
    // Splits the path into directory and name: mpls/transitLfib gives mpls and transitLfib. A path
    // without a slash, such as segmentrouting, has no directory to look up, and nothing is
    // deleted.
    const size_t slash = path.path.rfind('/');
    const auto dir = slash == std::string::npos ? nullptr : store->entity<Kiv::Dir>(path.path.substr(0, slash));
    // Whatever the test agent has set up at this path must go first, to make room for an entity of
    // the other type.
    if (dir) dir->deleteEntity(path.path.substr(slash + 1));
    store->mount(path.path, "MplsAgent::Stranger", r);
    // Runs after each of the three starts. It takes both the error lines and the driver's
    // commands, so the next run sees only what came after this one.
    const auto works = [&] {
      // Exactly one line: the refused mount is reported once, and no other mount fails because of
      // it.
      EXPECT_THAT(errors.take(), ElementsAre(HasSubstr(" can't mount " + path.path + " as " + path.type + ": ")));
      agent.runFor(60);
      EXPECT_EQ(agent.transit->lfibRouteHas({100}), !onTheRoad.contains(path.path));
      // Without its configuration the agent takes MPLS to be off, although the test has turned it
      // on above. In the other cases the one command must turn it on.
      EXPECT_THAT(agent.host.driver()->takeCommands(),
                  ElementsAre(path.path == "routing/mpls/config" ? "mpls_enable 0" : "mpls_enable 1"));
    };
    agent.start();
    works();
    // The stranger stays in the store, so the restart and the switchover meet the same refusal and
    // must report it again.
    agent.restart();
    works();
    agent.host.switchover();
    works();
    // Of all the rows, only the startup status decides whether the agent comes up in a graceful
    // restart after the switchover. With any other mount refused, even one of the stage
    // directories, the dump must still say yes.
    const bool inStages = path.path != cell("agent/startupStatus/Mpls");
    EXPECT_THAT(agent.dump(), HasSubstr(inStages ? "ssoGracefulRestart=yes" : "ssoGracefulRestart=no"));
  };
  for (const auto& path : kCorestore) startWithout(true, path);
  for (const auto& path : kMemtab) startWithout(false, path);
}

}  // namespace
}  // namespace MplsAgent
