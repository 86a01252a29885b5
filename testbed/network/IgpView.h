#pragma once
#include <functional>
#include <set>

#include "testbed/Fib.h"
#include "testbed/Igp.h"
#include "testbed/network/Topology.h"

namespace Testbed {

// Gives the adjacencies of one router's FIB their ids, and remembers them.
class FecIds {
 public:
  // Equal names get the same id, and no other name ever does.
  Memtab::Fib::FecId of(Zonet::AddressFamily af, const std::string& name);

  // Off: an adjacency is one set of next hops for ever, and routes move from one to another. On: it leads to one set of
  // routers, and its next hops change.
  bool changeInPlace = false;
  uint64_t first = 1;  // of the numbers

 private:
  std::map<std::string, uint64_t> numbers_;
};

// All that the IGP and the FIB of one router say when the network has converged.
struct IgpView {
  using PrefixAlgoKey = Mpls::SegmentRouting::PrefixAlgoKey;
  // Without an adjacency the path ends here.
  struct Route {
    Memtab::Fib::FecId fecId;
    uint32_t metric = 0;
    bool deferred = false;
  };
  struct Origin {
    Mpls::RouterId router;
    PrefixAlgoKey key;
    auto operator<=>(const Origin&) const = default;
  };

  IgpView(const Topology& topology, Node node, FecIds& fecIds);

  Mpls::RouterId self;
  Topology::Router router;
  std::map<Mpls::FibVia, Mpls::RouterId> neighbours;
  std::map<Mpls::RouterId, Mpls::LabelRange> globalBlocks;
  std::set<Zonet::IpGenPrefix> ownPrefixes;
  std::map<PrefixAlgoKey, Memtab::SegmentRouting::PrefixSegmentInfo> prefixSegments;
  std::map<Origin, Mpls::SegmentRouting::PfxSegmentFlags> flags;  // not of proxy segments
  std::set<Origin> origins;
  std::map<PrefixAlgoKey, Route> routes;
  std::map<Memtab::Fib::FecId, Memtab::Fib::Fec> fecs;
  // Those that the router forwards, and those of all routers.
  std::map<Mpls::SegmentRouting::AdjacencySegmentKey, Igp::Adjacency> adjacencySegments;
  std::map<Memtab::SegmentRouting::AdjacencySegmentKey, Memtab::SegmentRouting::AdjacencySegment> v4AdjSegments,
      v6AdjSegments;
};

// The single writes that take the tables from what they hold to the view. They may be made in any order; the players
// must last until then. Only adjacencies that are the IGP's own are taken away.
using Step = std::function<void()>;
std::vector<Step> stepsTo(
    const IgpView& view, const Igp& igp, const Fib& fib,
    const std::function<bool(Fib::FecId)>& isOwn = [](Fib::FecId) { return true; });

// The same writes by what they tell of. Agents that are busy publish all of one kind long before another.
enum class News {
  router,
  neighbours,
  globalBlocks,
  prefixSegments,
  routes,
  adjacencySegments,
  adjacencies,      // of the FIB, new ones and new next hops
  goneAdjacencies,  // of the FIB
};
std::map<News, std::vector<Step>> newsOf(
    const IgpView& view, const Igp& igp, const Fib& fib,
    const std::function<bool(Fib::FecId)>& isOwn = [](Fib::FecId) { return true; });

// How the IGP names a link to CSPF and in adjacency segments.
Cspf::LinkKey linkKeyOf(const Topology& topology, const Hop& hop);

}  // namespace Testbed
