// What many labels do is what a few do. Two routers hear the same news at the same times, one with a single prefix, one
// with many. The work for many is spread over the event loop, yet their labels may go, or stay, only when the single
// one does.
#include <array>
#include <map>

#include "platform/kiv/value/Text.h"
#include "testbed/Bgp.h"
#include "testbed/Fib.h"
#include "testbed/Igp.h"
#include "testbed/Seeds.h"
#include "testbed/TestAgent.h"
#include "testbed/random/Dice.h"

namespace MplsAgent {
namespace {

using Mpls::FibVia, Mpls::RouterId, Mpls::LFib::Source, Testbed::Igp, Testbed::nextHop, Testbed::text;

// Each of these must give one route per prefix once the world is set up, which the constructor of
// World checks.
constexpr Source kSources[] = {Source::ldp,         Source::isisSrToBgpLu, Source::isisSrV4Prefix,
                               Source::isisSrToLdp, Source::ldpToIsisSr,   Source::ospfSrV4Prefix,
                               Source::ospfSrToLdp, Source::ldpToOspfSr,   Source::bgpLu,
                               Source::bgpLuToLdp,  Source::ldpToBgpLu,    Source::bgpLuToIsisSr};

// Holds the smallest count seen after a turn of the event loop, so a route that goes and comes
// back between two comparisons still shows.
struct Routes {
  Kiv::Ptr<const Mpls::LfibStatus> lfib;
  uint32_t fewest;  // since the last comparison
};

// Router 1, with the neighbours 2 and 3. All label protocols run on all three.
struct World : AgentHost {
  explicit World(uint32_t prefixes);

  void prefixIs(uint32_t n) {
    const Mpls::FwdEqvClass& fec = fecs.emplace_back(text("10.0.9.", n, "/32"));
    ldp.localLabelIs(fec, 1000 + n);
    ldp.bindings->localLbtFecLabelSetFlagsIs({fec, {.fecSrcProtoBgpLu = true}});
    resolver.answerIs(fec.prefix().ipGenAddr(), 7);
    bgp.lu.localLabelIs(fec, 2000 + n);
    bgp.lu.bindings->localLbtFecLabelSetFlagsIs({fec, {.fecSrcProtoLdp = true, .fecSrcProtoIsisSr = true}});
    bgp.lu.viaSetOfIs(fec, 7);
    for (const Igp& igp : igps) igp.prefixSegmentIs({fec.prefix()}, {.sid = {n}, .routerId = idOf(igp, 9)});
  }
  static RouterId idOf(const Igp& igp, uint8_t router) {
    return igp.protocol == Mpls::Protocol::isis ? Igp::isis(router) : Igp::ospf(router);
  }
  // Router 2 has 200000 to 200999; a block must have room for kMany indices.
  static Mpls::LabelRange blockOf(uint8_t router) { return {100000u * router, 1000}; }

  void ldpAddressIs(uint8_t neighbour, bool there) {
    const Zonet::IpGenAddr address = nextHop(neighbour).nextHop;
    // The cast makes both branches void, as the conditional operator needs.
    there ? ldp.neighbourIs(address, ldp.peer(neighbour)) : void(ldp.neighbours->intfIpToLdpIdDel(address));
  }
  // Labels that come in the turn in which their neighbour goes, or the way to it, may get routes for 5 s: many do, a
  // single one doesn't. So they come in a turn of their own.
  void ldpLabelsAre(uint8_t neighbour, bool there) {
    if (there) letPass(0);
    // Counts up from 10000 times the neighbour, 30002 for the second prefix at neighbour 3, in the
    // same order each time, so a deletion names the label that was given.
    for (uint32_t label = 10000 * neighbour; const auto& fec : fecs) {
      ++label;
      there ? ldp.peerLabelIs(ldp.peer(neighbour), fec, label) : ldp.peerLabelDel(ldp.peer(neighbour), fec, label);
    }
    if (there) letPass(0);
  }
  // There is one way for both neighbours, so "gone" clears it whichever of them is named.
  void ldpWayIs(uint8_t neighbour, bool there) {
    const FibVia via = nextHop(neighbour);
    there ? resolver.wayIs(7, via.nextHop, via.intf) : resolver.wayIs(7, {});
  }
  void bgpLabelsAre(uint8_t neighbour, bool there) {
    const RouterId peer = RouterId::fromAddress(nextHop(neighbour).nextHop);
    for (uint32_t label = 10000 * neighbour; const auto& fec : fecs) {
      const CommonLibMemtab::PeerLbtLabelKey key{peer, fec, {++label}};
      there ? bgp.luPeerBindings->peerLbtLabelIs(key) : void(bgp.luPeerBindings->peerLbtLabelDel(key));
    }
  }
  void bgpWayIs(uint8_t neighbour, bool there) {
    bgp.lu.viaSetIs(7, there ? std::vector{nextHop(neighbour)} : std::vector<FibVia>());
  }
  void blockIs(uint8_t neighbour, bool there) {
    for (const Igp& igp : igps)
      there ? igp.globalBlockIs(idOf(igp, neighbour), blockOf(neighbour))
            : void(igp.tables->globalBlockDel(idOf(igp, neighbour)));
  }
  void igpNeighbourIs(uint8_t neighbour, bool there) {
    const FibVia via = nextHop(neighbour);
    for (const Igp& igp : igps) {
      if (there) {
        igp.neighbourIs(via, idOf(igp, neighbour));
      } else {
        igp.status->nhIpTable()->fibViaToIdDel(via);
        igp.status->nhIpTable()->intfIpToIdDel(via.nextHop);
      }
    }
  }
  void igpRoutesAre(uint8_t neighbour, bool there) {
    for (const auto& fec : fecs)
      for (const Igp& igp : igps) there ? igp.routeIs({fec.prefix()}, {neighbour}) : igp.routeDel({fec.prefix()});
  }
  void fibRoutesAre(uint8_t neighbour, bool there) {
    for (const auto& fec : fecs) there ? fib.routeIs(fec.prefix(), {neighbour}) : fib.routeDel(fec.prefix());
  }
  // Otherwise it leads to the other neighbour.
  void adjacencyIs(uint8_t neighbour, bool there) {
    // 5 - neighbour turns 2 into 3 and 3 into 2.
    fib.adjacencyIs({neighbour}, {nextHop(there ? neighbour : 5 - neighbour)});
  }

  // Jumps from one due time to the next rather than straight to the end, and runs a turn at each,
  // so that the minimum takes in the states between. Work due exactly at the end still runs; hence
  // letPass(0) does what is due now.
  void letPass(Kiv::Seconds time) {
    const Kiv::Seconds end = now() + time;
    while (host.scheduler()->nextDue() <= end) {
      host.scheduler()->currentTimeIs(host.scheduler()->nextDue());
      runNext();
      for (auto& [source, its] : routes) its.fewest = std::min(its.fewest, its.lfib->lfibRoutes());
    }
    host.scheduler()->currentTimeIs(end);
  }

  std::vector<Mpls::FwdEqvClass> fecs;
  std::map<Source, Routes> routes;
  const Testbed::Bgp bgp{*this};
  const Testbed::Fib fib{*this};
  const Igp igps[2] = {Igp(*this, Mpls::Protocol::isis), Igp(*this, Mpls::Protocol::ospf)};
};

struct News {
  const char* what;
  void (World::*tell)(uint8_t neighbour, bool there);
};
constexpr News kNews[] = {{"LDP address of", &World::ldpAddressIs},  {"LDP labels of", &World::ldpLabelsAre},
                          {"LDP's way to", &World::ldpWayIs},        {"BGP labels of", &World::bgpLabelsAre},
                          {"BGP's way to", &World::bgpWayIs},        {"label block of", &World::blockIs},
                          {"IGP neighbour", &World::igpNeighbourIs}, {"IGP routes to", &World::igpRoutesAre},
                          {"FIB routes to", &World::fibRoutesAre},   {"adjacency of", &World::adjacencyIs}};

World::World(uint32_t prefixes) {
  config->mplsRoutingIs(true);
  ldp.runningIs(true);
  for (const Igp& igp : igps) igp.enable(idOf(igp, 1), blockOf(1));
  for (uint32_t n = 1; n <= prefixes; ++n) prefixIs(n);
  // The news of 3 comes first, so where there is one way for both, it ends up leading to 2.
  for (const uint8_t neighbour : {3, 2})
    for (const News& news : kNews) (this->*news.tell)(neighbour, true);
  start();
  runFor(7);
  for (const Source source : kSources) {
    const auto lfib = ctx().status->lfibColl(source)->memtabLfib();
    routes[source] = {lfib, lfib->lfibRoutes()};
    EXPECT_EQ(lfib->lfibRoutes(), prefixes) << source;
  }
}

constexpr uint32_t kMany = 50;

// In what the many labels have done otherwise since the last call.
Testbed::Lines differences(World& one, World& many) {
  Testbed::Lines found;
  for (const Source source : kSources) {
    Routes &ofOne = one.routes[source], &ofMany = many.routes[source];
    // If the single label kept its route, its minimum is 1 and the many must not have had fewer
    // than 50: 49 after a single turn is reported. If it lost its route, its minimum is 0 and this
    // check passes.
    if (ofMany.fewest < kMany * ofOne.fewest) found.insert(text(source, " lost routes of many"));
    // Starts the next period from the present counts. This must come after the check of the old
    // minimum; the present counts are then compared exactly.
    ofOne.fewest = ofOne.lfib->lfibRoutes(), ofMany.fewest = ofMany.lfib->lfibRoutes();
    if (ofMany.fewest != kMany * ofOne.fewest)
      found.insert(text(source, " has ", ofMany.fewest, " of many, ", ofOne.fewest, " of one"));
  }
  return found;
}

TEST(FewAndMany, LabelsComeStayAndGoAlike) {
  Testbed::forEachSeed(80, [](std::mt19937& random) {
    const Testbed::Dice dice{random};
    World one(1), many(kMany);
    std::string story;
    // Stops at the first failure, so the story printed ends with the news that led to it.
    for (int count = 0; count < 80 && !testing::Test::HasFailure(); ++count) {
      const auto& [what, tell] = dice.any(kNews);
      const auto neighbour = static_cast<uint8_t>(2 + dice.below(2));
      const bool there = !dice.oneIn(3);
      // Drawn once and told to both worlds, so that size is the one difference between them.
      for (World* world : {&one, &many}) (world->*tell)(neighbour, there);
      // The plus promotes the uint8_t to an int, which prints as digits; a stream would show the
      // bare type as a character.
      story += text(there ? "there: " : "gone: ", what, ' ', +neighbour, "; ");
      // Time passes after about one draw in three, so several pieces of news often fall into the
      // same moment.
      if (!dice.oneIn(3)) continue;
      const Kiv::Seconds time = dice.any(std::array{0.01, 0.3, 2.1, 4.3, 5.7});
      for (World* world : {&one, &many}) world->letPass(time);
      story += text("then ", time, " s\n");
      EXPECT_EQ(differences(one, many), Testbed::Lines()) << story;
    }
  });
}

}  // namespace
}  // namespace MplsAgent
