#pragma once
#include <string>
#include <string_view>

#include "platform/cspf/Topology.h"
#include "platform/mpls/types/Source.h"
#include "platform/tunnel/TunnelTableMounter.h"
#include "platform/zonet/AddressFamily.h"

namespace MplsAgent {

// An IGP that runs segment routing: its label sources, and where the agent publishes for it. A source or a tunnel table
// that an IGP lacks is `none`; a binding table that it lacks has an empty name. The sources that stitch it to other
// protocols need only their rows in LfibGenTraits.
struct SrIgpMplsSource {
  using Source = Mpls::LFib::Source;
  using TunnelTableId = Tunnel::TunnelTable::TunnelTableIdentifier;

  std::string_view igpName;
  Cspf::IgpSource igpSource;
  Source v4Pfx{}, v4Adj{}, v6Pfx{}, v6Adj{};
  Source srProxySegDefaultPop{};
  std::string_view v4TableName, v6TableName;
  TunnelTableId tunnelTableId{}, flexAlgoTunnelTableId{};

  constexpr Source pfx(Zonet::AddressFamily af) const { return af == Zonet::AddressFamily::ipv4 ? v4Pfx : v6Pfx; }
  constexpr Source adj(Zonet::AddressFamily af) const { return af == Zonet::AddressFamily::ipv4 ? v4Adj : v6Adj; }
  // Where the agent lists for the IGP which of its segments have a backup.
  std::string protectedSegmentPath() const {
    return "segmentrouting/protectedSegments/" + std::string(igpName) + "/default";
  }
  // The name in "mpls/labelBindingTables/<name>", where the agent publishes the IGP's bindings.
  constexpr std::string_view commonLibTableName(Zonet::AddressFamily af) const {
    return af == Zonet::AddressFamily::ipv4 ? v4TableName : v6TableName;
  }
};

inline constexpr SrIgpMplsSource kSrIgps[] = {
    {.igpName = "isis",
     .igpSource = Cspf::IgpSource::isis,
     .v4Pfx = Mpls::LFib::Source::isisSrV4Prefix,
     .v4Adj = Mpls::LFib::Source::isisSrV4Adjacency,
     .v6Pfx = Mpls::LFib::Source::isisSrV6Prefix,
     .v6Adj = Mpls::LFib::Source::isisSrV6Adjacency,
     .srProxySegDefaultPop = Mpls::LFib::Source::isisProxySegment,
     .v4TableName = "isisV4",
     .v6TableName = "isisV6",
     .tunnelTableId = SrIgpMplsSource::TunnelTableId::isisSr,
     .flexAlgoTunnelTableId = SrIgpMplsSource::TunnelTableId::isisFlexAlgo},
    {.igpName = "ospf",
     .igpSource = Cspf::IgpSource::ospf,
     .v4Pfx = Mpls::LFib::Source::ospfSrV4Prefix,
     .v4Adj = Mpls::LFib::Source::ospfSrV4Adjacency,
     .srProxySegDefaultPop = Mpls::LFib::Source::ospfProxySegment,
     .v4TableName = "ospf",
     .tunnelTableId = SrIgpMplsSource::TunnelTableId::ospfSr},
};

// Null for any other name.
constexpr const SrIgpMplsSource* srIgpMplsSource(std::string_view igpName) {
  for (const SrIgpMplsSource& igp : kSrIgps)
    if (igp.igpName == igpName) return &igp;
  return nullptr;
}

inline constexpr Zonet::AddressFamily kSrFamilies[] = {Zonet::AddressFamily::ipv4, Zonet::AddressFamily::ipv6};

}  // namespace MplsAgent
