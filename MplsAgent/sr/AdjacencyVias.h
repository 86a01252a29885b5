#pragma once
#include <vector>

#include "platform/fib/ForwardingStatus.h"
#include "platform/mpls/sr/Status.h"
#include "platform/mpls/types/Via.h"
#include "platform/srstatus/Status.h"

// Where packets with the label of an adjacency segment go.
//
// At the segment's owner the label has done its work: it is popped, and the packet leaves over the link. Any other
// router hands the packet on towards the owner, with the label that the neighbour has for the segment.
namespace MplsAgent {

struct AdjacencyVias {
  Mpls::ViaSet viaSet;
  // No next hop is left out, and all of them pop the label or all leave it as it is: the route may point to the FIB's
  // adjacency.
  bool uniform = true;
  // The next hops for which it matters which router is behind them.
  std::vector<Zonet::IpGenAddr> dependsOn;
};

// Over the next hops of the FIB's adjacency.
AdjacencyVias buildMplsViaSetFromFec(const Mpls::SegmentRouting::Status& corestoreStatus,
                                     const Memtab::SegmentRouting::Status& memtabStatus,
                                     const Mpls::SegmentRouting::AdjacencySegment& segment,
                                     const Memtab::Fib::Fec& fec);
// Over those that the segment lists itself.
AdjacencyVias buildMplsViaSetFromNexthops(const Mpls::SegmentRouting::Status& corestoreStatus,
                                          const Memtab::SegmentRouting::Status& memtabStatus,
                                          const Mpls::SegmentRouting::AdjacencySegment& segment);

}  // namespace MplsAgent
