#pragma once
#include <vector>

#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/sr/Status.h"
#include "platform/mpls/types/Via.h"
#include "platform/srstatus/Status.h"

// Where packets with the label of an adjacency segment go.
//
// The segment's owner pops the label and sends the packet over the link. Any other router sends the packet towards the
// owner, with the label that the next router has for the segment.
namespace MplsAgent {

struct AdjacencyVias {
  Mpls::ViaSet viaSet;
  // True when no next hop is left out, and all of them pop the label or all leave it as it is. Then the route may point
  // to the FIB's adjacency in place of listing the vias.
  bool uniform = true;
  // The next hops whose via depends on the router behind them: it has to be built again when nhIpTable names another.
  std::vector<Zonet::IpGenAddr> dependsOn;
};

// The segment's vias over the next hops of `fec`, the FIB's adjacency.
AdjacencyVias buildMplsViaSetFromFec(const Mpls::SegmentRouting::Status& corestoreStatus,
                                     const Memtab::SegmentRouting::Status& memtabStatus,
                                     const Mpls::SegmentRouting::AdjacencySegment& segment,
                                     const Memtab::Fib::Fec& fec);
// The segment's vias over the next hops that the segment lists itself.
AdjacencyVias buildMplsViaSetFromNexthops(const Mpls::SegmentRouting::Status& corestoreStatus,
                                          const Memtab::SegmentRouting::Status& memtabStatus,
                                          const Mpls::SegmentRouting::AdjacencySegment& segment);

}  // namespace MplsAgent
