#pragma once
#include "platform/kiv/value/Enum.h"
#include "platform/mpls/bindings/FecLabelSet.h"
#include "platform/mpls/types/Source.h"

namespace MplsAgent {

// Who gives out labels for prefixes. An IGP counts once for each set of binding tables that it has: those of its IPv4
// segments, of its IPv6 segments, and of the proxy segments that are popped by default.
KIV_ENUM(LabelProtocol, uint8_t, none, ldp, bgpLu, bgpLs, isisV4, isisV6, isisProxy, ospfV4, ospfProxy)

// All that one label source does differently from another: its row in the table of LfibGenTraits.cpp. The set-up and
// the machines read the row, and never ask for a source's number.
struct LfibGenTraits {
  // Where the source's LFIB comes from, and so when the source is on.
  enum class Origin : uint8_t {
    nobody,         // never
    configuration,  // a machine of this agent makes it from the configuration: always
    otherAgent,     // another agent makes it: always
    srTe,           // the agent of the segment-routing policies: while there are any
    adjacencies,    // the adjacency segments of the IGP `local`: while that is on
    bindings,       // a bundle of machines makes it from label bindings: while `local` and `peer` are on
  };
  enum class NextHops : uint8_t {
    none,
    resolvers,        // the next-hop resolvers are asked for each FEC
    resolverAnswers,  // the source reads what they answer to LDP, and asks nothing itself
    viaSets,          // the via sets of BGP
    fibRoutes,        // the IPv4 routes of the FIB
    srRoutes,         // the routes of the IGP `peer`; each FEC holds its vias
    srAdjacencies,    // the same, but the FECs of one FIB adjacency share its vias
  };
  enum class Writer : uint8_t {
    plain,
    sr,     // never rewrites a via set from or to an adjacency of the FIB
    bgpLu,  // keeps one look-up via for each address family
  };
  // The tunnels of the source. Those of an IGP's two families share their tables.
  enum class Tunnels : uint8_t { none, ldp, srV4, srV6 };
  // Whether a graceful restart waits for the source.
  enum class Restart : uint8_t {
    no,
    lfib,      // for its finished LFIB
    bindings,  // for its bindings and their routes
    segments,  // the same, under the toggle "SrGrSSOToggle"
  };
  struct RequiredFlag {
    const char* name = nullptr;
    bool Mpls::FecLabelSetFlags::*flag = nullptr;  // null: all FECs are served
  };

  Mpls::LFib::Source source;
  Origin origin = Origin::nobody;
  const char* displayName = nullptr;  // for the operator, who is told of conflicts between bindings
  // Who gives out the incoming labels, and whose peers give the outgoing ones. The source stitches where they differ.
  LabelProtocol local = LabelProtocol::none, peer = LabelProtocol::none;
  NextHops nextHops = NextHops::none;
  Writer writer = Writer::plain;
  Tunnels tunnels = Tunnels::none;
  Restart restart = Restart::no;
  // Only FECs whose local binding has this flag get routes.
  RequiredFlag requiredFlag{};
  // Routes and tunnels may point to an adjacency of the FIB instead of listing their vias.
  bool externalFec = false;
  // IPv6 packets enter some IPv4 tunnels with an explicit null where they would go without a label.
  bool explicitNull = false;
  // It says for each FEC whether the next routers take an entropy label.
  bool entropyLabel = false;
  // TI-LFA may protect its FECs.
  bool tiLfa = false;
  // It finds no next hops for FECs of IPv6.
  bool ipv4Only = false;
  // Whether the source follows the operator's two settings, that tunnels and that routes may point to an adjacency of
  // the FIB. A new bundle begins with both on, or with what is configured if startsWithOptimizationSettings is set.
  bool followsTunnelOptimization = false, followsLfibOptimization = false, startsWithOptimizationSettings = false;
};

// Of a source, or of the number after the last, which is nobody's yet. Any number beyond is fatal.
const LfibGenTraits& lfibGenTraits(Mpls::LFib::Source source);

}  // namespace MplsAgent
