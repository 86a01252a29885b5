/*
 * Holds one constant row of traits for each label source number, and hands a row out by number.
 * The rows lie in the numeric order of the sources, so a lookup is a plain index into the table.
 * Two checks run at compile time: that the order and the number of rows are right, and that a row
 * made from bindings fills in the fields that such a source needs. An edit that breaks either rule
 * stops the build, which leaves a number past the end to be caught at run time.
 */
#include "MplsAgent/state/LfibGenTraits.h"

#include <iterator>

#include "platform/lumo/Assert.h"

namespace MplsAgent {
namespace {

using Mpls::LFib::Source;
using Flags = Mpls::FecLabelSetFlags;
using NextHops = LfibGenTraits::NextHops;
using Origin = LfibGenTraits::Origin;
using Restart = LfibGenTraits::Restart;
using Tunnels = LfibGenTraits::Tunnels;
using Writer = LfibGenTraits::Writer;
using enum LabelProtocol;

// A field that a row leaves out keeps its default, so {Source::none} has Origin::nobody. Short
// rows go by position: source, origin, displayName, local, peer, nextHops. That is why the
// adjacency rows pass nullptr for the name before they give `local`. A new field placed among
// these in the struct would shift the values of such rows. Rows that name their fields must keep
// the order of the declaration. As an example of stitching, ldpToBgpLu takes packets with labels
// of LDP and sends them on with labels of BGP LU. The last row stands for the number kSourceCount
// and has only defaults.
constexpr LfibGenTraits kSources[] = {
    {Source::none},
    {Source::ribInjection, Origin::otherAgent},
    {Source::staticMpls, Origin::configuration},
    {Source::staticMulticast, Origin::configuration},
    {Source::vrfLabel, Origin::configuration},
    {Source::unused5, Origin::configuration},
    {Source::bgpL2Evpn, Origin::otherAgent},
    {.source = Source::bgpL3Vpn, .origin = Origin::otherAgent, .restart = Restart::lfib},
    {Source::rsvp, Origin::otherAgent, "RSVP"},
    {Source::rsvpAlternate, Origin::otherAgent, "RSVP"},
    {Source::pseudowire, Origin::otherAgent},
    {.source = Source::ldp,
     .origin = Origin::bindings,
     .displayName = "LDP",
     .local = ldp,
     .peer = ldp,
     .nextHops = NextHops::resolvers,
     .tunnels = Tunnels::ldp,
     .restart = Restart::bindings,
     .entropyLabel = true},
    {Source::mldp, Origin::otherAgent, "Mldp"},
    {Source::isisSrToBgpLu, Origin::bindings, "ISIS-SR to BGP LU", isisV4, bgpLu, NextHops::viaSets},
    {.source = Source::isisSrV4Prefix,
     .origin = Origin::bindings,
     .displayName = "ISIS-SR IPv4",
     .local = isisV4,
     .peer = isisV4,
     .nextHops = NextHops::srAdjacencies,
     .writer = Writer::sr,
     .tunnels = Tunnels::srV4,
     .restart = Restart::segments,
     .externalFec = true,
     .tiLfa = true,
     .followsTunnelOptimization = true,
     .followsLfibOptimization = true,
     .startsWithOptimizationSettings = true},
    {Source::isisSrV4Adjacency, Origin::adjacencies, nullptr, isisV4},
    {.source = Source::isisSrV6Prefix,
     .origin = Origin::bindings,
     .displayName = "ISIS-SR IPv6",
     .local = isisV6,
     .peer = isisV6,
     .nextHops = NextHops::srAdjacencies,
     .writer = Writer::sr,
     .tunnels = Tunnels::srV6,
     .restart = Restart::segments,
     .externalFec = true,
     .explicitNull = true,
     .tiLfa = true,
     .followsTunnelOptimization = true,
     .followsLfibOptimization = true,
     .startsWithOptimizationSettings = true},
    {Source::isisSrV6Adjacency, Origin::adjacencies, nullptr, isisV6},
    {.source = Source::isisSrToLdp,
     .origin = Origin::bindings,
     .displayName = "ISIS-SR to LDP",
     .local = isisV4,
     .peer = ldp,
     .nextHops = NextHops::fibRoutes,
     .restart = Restart::segments},
    {.source = Source::isisProxySegment,
     .origin = Origin::bindings,
     .displayName = "ISIS-SR Proxy segment",
     .local = isisProxy,
     .peer = isisProxy,
     .nextHops = NextHops::srAdjacencies,
     .writer = Writer::sr,
     .restart = Restart::segments,
     .externalFec = true,
     .followsLfibOptimization = true},
    {.source = Source::ldpToIsisSr,
     .origin = Origin::bindings,
     .displayName = "LDP to ISIS-SR",
     .local = ldp,
     .peer = isisV4,
     .nextHops = NextHops::srRoutes,
     .restart = Restart::segments},
    {.source = Source::ospfSrV4Prefix,
     .origin = Origin::bindings,
     .displayName = "Ospf-SR IPv4",
     .local = ospfV4,
     .peer = ospfV4,
     .nextHops = NextHops::srRoutes,
     .tunnels = Tunnels::srV4,
     .externalFec = true,
     .tiLfa = true,
     .followsTunnelOptimization = true},
    {Source::ospfSrV4Adjacency, Origin::adjacencies, nullptr, ospfV4},
    {Source::ospfSrToLdp, Origin::bindings, "Ospf-SR to LDP", ospfV4, ldp, NextHops::fibRoutes},
    {.source = Source::ospfProxySegment,
     .origin = Origin::bindings,
     .displayName = "Ospf-SR Proxy segment",
     .local = ospfProxy,
     .peer = ospfProxy,
     .nextHops = NextHops::srRoutes,
     .externalFec = true},
    {Source::ldpToOspfSr, Origin::bindings, "LDP to Ospf-SR", ldp, ospfV4, NextHops::srRoutes},
    {.source = Source::bgpLu,
     .origin = Origin::bindings,
     .displayName = "BGP LU",
     .local = bgpLu,
     .peer = bgpLu,
     .nextHops = NextHops::viaSets,
     .writer = Writer::bgpLu},
    {.source = Source::bgpLuToLdp,
     .origin = Origin::bindings,
     .displayName = "BGP LU to LDP",
     .local = bgpLu,
     .peer = ldp,
     .nextHops = NextHops::resolverAnswers,
     .requiredFlag = {"fecSrcProtoLdp", &Flags::fecSrcProtoLdp}},
    {.source = Source::ldpToBgpLu,
     .origin = Origin::bindings,
     .displayName = "LDP to BGP LU",
     .local = ldp,
     .peer = bgpLu,
     .nextHops = NextHops::viaSets,
     .requiredFlag = {"fecSrcProtoBgpLu", &Flags::fecSrcProtoBgpLu}},
    {Source::srTePolicy, Origin::srTe},
    {Source::srP2mp, Origin::srTe},
    {.source = Source::bgpLuToIsisSr,
     .origin = Origin::bindings,
     .displayName = "BGP LU to ISIS-SR",
     .local = bgpLu,
     .peer = isisV4,
     .nextHops = NextHops::srRoutes,
     .requiredFlag = {"fecSrcProtoIsisSr", &Flags::fecSrcProtoIsisSr},
     .ipv4Only = true},
    {Source::bgpLinkState, Origin::bindings, "BGP Link State", bgpLs, bgpLs, NextHops::viaSets},
    {Source::unused33},
    {Source::debug, Origin::configuration},
    {Mpls::LFib::SourceInstance(Mpls::LFib::kSourceCount)},
};

// Compares the source in each row with the row's index. If the row of number 2 were left out, the
// row at index 2 would hold source 3, and the result would be false.
constexpr bool isInOrder() {
  for (unsigned number = 0; number < std::size(kSources); ++number)
    if (kSources[number].source != Mpls::LFib::SourceInstance(number)) return false;
  // The loop visits just the rows that exist, so a table that ends too early would pass it. The
  // count catches that: if kSourceCount grows by one and no row is added, the table is one row
  // short.
  return std::size(kSources) == Mpls::LFib::kSourceCount + 1;
}
// The look-up below never compares the source in the row with the one asked for, so it depends on
// this.
static_assert(isInOrder(), "each source has a row, in the order of Source.h, and the last is for the next number");

// Searches for a row from bindings that lacks one of four fields. Rows of other origins may leave
// them out, as that of mldp has a name but no protocols. The writer, tunnels and restart are not
// asked for, since their defaults are valid choices: the row of bgpLinkState takes all three. The
// bare `none` is that of LabelProtocol.
constexpr bool bindingsAreComplete() {
  for (const LfibGenTraits& row : kSources)
    if (row.origin == Origin::bindings &&
        (!row.displayName || row.local == none || row.peer == none || row.nextHops == NextHops::none))
      return false;
  return true;
}
// Code that handles a source from bindings may therefore read these four without a test for null
// or none.
static_assert(bindingsAreComplete(), "a source from bindings has a displayName, local, peer and nextHops");

}  // namespace

// The reference leads into the constant table, so it stays valid and a caller may keep it.
const LfibGenTraits& lfibGenTraits(Source source) {
  const auto number = static_cast<unsigned>(source);
  // The bound is the number of rows and not kSourceCount. The number kSourceCount itself still
  // finds the spare last row, and kSourceCount + 1 is the first that is fatal.
  if (number >= std::size(kSources)) Lumo::fatal("Invalid source " + std::to_string(number));
  return kSources[number];
}

}  // namespace MplsAgent
