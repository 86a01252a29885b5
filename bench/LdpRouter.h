#pragma once
#include "bench/Fecs.h"
#include "bench/TimedRouter.h"
#include "testbed/Ldp.h"
#include "testbed/Resolver.h"

namespace bench {

// A router with MPLS and LDP on. Each FEC has a local label, two peers' labels, and one next hop that it shares with
// 100,000 others.
struct LdpRouter : TimedRouter {
  static constexpr uint32_t kFecsOfANextHop = 100'000;

  // Without the agent there is only what the others publish.
  explicit LdpRouter(bool withAgent = true) {
    config->mplsRoutingIs(true);
    for (uint8_t net = 1; net <= 10; ++net) {
      for (uint8_t peer : {1, 2}) ldp.neighbourIs(nextHop(net, peer), Testbed::Ldp::peer(peer));
      nextHopIs(net, 1);
    }
    ldp.runningIs(true);
    if (withAgent) start();
    runFor(60);
  }

  static Zonet::IpGenAddr nextHop(uint8_t net, uint8_t peer) { return address(1, net * 256u + peer); }
  // Where packets go that the resolver sends by way of this network: to the first or to the second of its routers.
  void nextHopIs(uint8_t net, uint8_t peer) { resolver.wayIs(net, nextHop(net, peer), kEthernet1); }
  Zonet::IpGenAddr fecAddress(uint32_t i) const {
    if (!ipv6) return bench::fecAddress(i);
    Zonet::IpGenAddr::Bytes bytes{0x20, 0x01, 0x0d, 0xb8};
    std::copy_n(bench::fecAddress(i).bytes().begin(), 4, bytes.begin() + 12);
    return {Zonet::AddressFamily::ipv6, bytes};
  }
  Mpls::FwdEqvClass fec(uint32_t i) const { return Zonet::IpGenPrefix(fecAddress(i)); }
  void fecIs(uint32_t i) {
    resolver.answerIs(fecAddress(i), i / kFecsOfANextHop + 1);
    ldp.localLabelIs(fec(i), label(i));
    for (uint8_t peer : {1, 2}) ldp.peerLabelIs(Testbed::Ldp::peer(peer), fec(i), label(i));
  }
  void fecDel(uint32_t i) {
    for (uint8_t peer : {1, 2}) ldp.peerLabelDel(Testbed::Ldp::peer(peer), fec(i), label(i));
    ldp.localLabelDel(fec(i), label(i));
    resolver.answerDel(fecAddress(i));
  }
  void fill(uint32_t fecs) {
    forEach(fecs, [this](uint32_t i) { fecIs(i); });
  }

  bool ipv6 = false;  // the family of the FECs
  const Testbed::Ldp ldp{*this};
  const Testbed::Resolver resolver{*this};
};

}  // namespace bench
