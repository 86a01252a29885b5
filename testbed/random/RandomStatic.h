#pragma once
#include <functional>

#include "testbed/Fib.h"
#include "testbed/FibResolver.h"
#include "testbed/Links.h"
#include "testbed/StaticConfig.h"
#include "testbed/Vrfs.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// Static routes, multicast routes and tunnels, and all that they are resolved with.
class RandomStatic : Dice {
 public:
  static constexpr uint64_t kIpv6Adjacency = uint64_t{1} << 56 | 3, kOddAdjacency = uint64_t{27} << 56;

  RandomStatic(const Router& router, std::mt19937& numbers);

  void change();
  // The resolvers serve, and every adjacency exists and has a via that labelled packets can take.
  void mend();

  std::vector<Zonet::IpGenAddr> hops;
  std::vector<Zonet::IntfId> intfs;
  std::vector<Zonet::MplsLabel> labels{100, 101, 102, Zonet::MplsLabel::null}, multicastLabels{600, 601};
  std::vector<std::string> groups{"east", "west"}, controllers{"a", "b"}, tunnels{"red", "green", "blue"};
  std::vector<uint64_t> adjacencies{1, 2, kIpv6Adjacency, kOddAdjacency};
  std::function<void(const std::string&)> beforeTunnelGoes = [](const std::string&) {};

 private:
  Ptr<Mpls::RouteConfigInput> anyInput();
  Mpls::Via anyVia(Zonet::MplsLabel label);
  void changeRoute(const Ptr<Mpls::RouteConfigInput>& input);
  void changeController();
  void changeAnswer(const FibResolver& resolver);
  void changeAdjacency();
  void changeBgp();
  void changeGroup();
  void changeMulticastRoute();
  void changeTunnel();
  void changeInterface();

  const Ptr<Mpls::Config> config_;
  const Fib fib_;
  const StaticConfig statics_;
  const FibResolver unicast_, multicast_;
  const Links links_;
  const Vrfs vrfs_;
};

}  // namespace Testbed
