/*
 * Runs the routers of a topology, one after another, and feeds each the state that its IGP and FIB
 * should have. Converging turns the view of a router into single writes, shuffles them and lets
 * the event loop run in between. Event loops advance through turn(), so afterTurn sees the tables
 * after each piece of work.
 */
#include "testbed/network/Network.h"

#include <algorithm>

#include "platform/kiv/value/Text.h"
#include "testbed/Hardware.h"

namespace Testbed {

using namespace Tunnel::TunnelTable;

Network::Member::Member(Mpls::Protocol protocol)
    : igp(router, protocol),
      hardware(Hardware(router).features),
      srTunnels(router.shared<SrTunnelTableBase>(text("tunnel/tunnelTable/", protocol, "Sr"))),
      flexAlgoTunnels(router.shared<FlexAlgoTunnelTable>("tunnel/tunnelTable/isisFlexAlgo")),
      tiLfaTunnels(router.shared<TiLfaTunnelTable>("tunnel/tunnelTable/tiLfa")) {
  router.config->mplsRoutingIs(true);
}

// Tunnels of several algorithms may share an endpoint, so in the flex-algo table the algorithm in
// the tunnel id must match too.
std::optional<SrTunnelTableEntry> Network::Member::tunnelTo(const Igp::PrefixAlgoKey& key) const {
  for (const auto& entry : (key.algorithm ? flexAlgoTunnels : srTunnels)->entry())
    if (entry.tep == key.prefix && (!key.algorithm || entry.tunnelId.extractFlexAlgoId() == key.algorithm))
      return entry;
  return {};
}

Network::Network(Topology drawn) : topology(std::move(drawn)) {
  while (size() < topology.routers.size()) members_.push_back(std::make_unique<Member>(topology.igp));
}

void Network::start() {
  for (const auto& member : members_) member->router.start();
}

void Network::converge(std::mt19937& random) {
  for (Node node = 0; node < size(); ++node) converge(node, random);
}

void Network::converge(Node node, std::mt19937& random) {
  Member& member = *members_[node];
  // The view is gone after this statement, so no step may refer to it.
  std::vector<Step> steps = stepsTo(IgpView(topology, node, member.fecIds), member.igp, member.fib);
  std::shuffle(steps.begin(), steps.end(), random);
  // A power of two from 1 to 128: at 1 each write is followed by a pause, at 128 about one in 128
  // is.
  const uint32_t pace = 1u << random() % 8;  // from a turn after each write to hardly any
  for (const Step& step : steps) {
    step();
    if (random() % pace) continue;
    if (random() % 8)
      turn(node);
    else
      runFor(node, 0.06);
  }
}

void Network::runFor(Kiv::Seconds time) {
  for (Node node = 0; node < size(); ++node) runFor(node, time);
}

bool Network::turn(Node node) {
  if (!members_[node]->router.runNext()) return false;
  afterTurn(node);
  return true;
}

void Network::runFor(Node node, Kiv::Seconds time) {
  Zok::TaskScheduler& scheduler = *members_[node]->router.host.scheduler();
  const Kiv::Seconds end = scheduler.currentTime() + time;
  do {
    // Jumps to the next due time but not past the end. With work due after 2 and 7 seconds and a
    // time of 6, the clock stops at 2, then at 6.
    scheduler.currentTimeIs(std::min(scheduler.nextDue(), end));
    while (turn(node)) {
    }
  } while (scheduler.currentTime() < end);
}

}  // namespace Testbed
