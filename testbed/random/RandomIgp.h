#pragma once
#include <deque>

#include "testbed/network/IgpView.h"
#include "testbed/network/RandomTopology.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// One IGP of a router, with the adjacencies that it gives the FIB and the CSPF service that finds its repair paths.
//
// The router is the first of a network that keeps changing. The truth about it comes write by write and late, and
// between these writes comes nonsense.
class RandomIgp : Dice {
 public:
  // Its adjacencies are numbered from `firstAdjacency` on, and take fewer than kAdjacencies numbers.
  static constexpr uint64_t kAdjacencies = 1000;
  RandomIgp(Router& router, std::mt19937& numbers, Mpls::Protocol protocol, uint64_t firstAdjacency);

  void change();

  // These two give the agent turns, so they are not for notices.
  //
  // All that the IGP and the FIB say is true of the network, and nothing more is under way.
  void mend();
  // The service has answered the requests as they stand.
  void answer();

  // This router's own segments that ask for explicit null share that label. These are all but the first of a family.
  std::vector<Zonet::IpGenPrefix> rivalsForExplicitNull() const;

  const Igp igp;

 private:
  void later(std::vector<Step> steps);
  void catchUp(size_t steps);
  void finish();
  std::vector<Step> truth();
  std::vector<Step> answers() const;

  void changeNetwork();
  void changeSetting();
  void changeValidation();
  void changeDirectory();
  void misstateRouter();
  void misstatePrefixSegment();
  void misstateAdjacencySegment();
  void misanswer();

  Mpls::RouterId anyRouter() const;
  Hop anyHop() const;
  Mpls::LabelRange oddBlock() const;
  Mpls::SegmentRouting::SegmentIdentifier anySid() const;
  Memtab::Fib::FecId anyAdjacency() const;
  Zonet::AddressFamily anyFamily() const { return oneIn(3) ? Zonet::AddressFamily::ipv6 : Zonet::AddressFamily::ipv4; }

  Router& router_;
  const Fib fib_;
  const Ptr<Kiv::Dir> igps_, instances_;
  const Variety variety_;
  Topology topology_;
  FecIds fecIds_;
  std::deque<Step> underWay_;
};

}  // namespace Testbed
