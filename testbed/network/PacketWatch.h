#pragma once
#include <gtest/gtest.h>

#include <algorithm>

#include "testbed/network/PacketWalk.h"
#include "testbed/network/SegmentRoutes.h"

namespace Testbed {

// Follows the packets that enter a network at one router, by its labels and its tunnels, while the network changes.
//
//   PacketWatch watch(network, 0);
//   network.topology.links[3].up = false;
//   watch.handleFailure(met);
//   // The router hears of it bit by bit, and after each:
//   watch.check();
class PacketWatch {
 public:
  // The network is at rest.
  PacketWatch(const Network& network, Node node) : network_(network), node_(node) {
    for (const SegmentRoute& route : segmentRoutes(network.topology, node)) {
      if (route.nextHops.empty()) continue;
      entrances_.push_back({route, false});
      if (route.prefix && member_.tunnelTo(*route.prefix)) entrances_.push_back({route, true});
    }
    for (Entrance& entrance : entrances_) {
      const std::vector<Branch> now = send(entrance);
      entrance.way = texts(now);
      entrance.delivers = arrive(entrance, now);
    }
  }

  // Something in the topology has failed, and nobody has been told. Packets that it is not in the way of must keep
  // their way from now on.
  void handleFailure(std::map<std::string, size_t>& met) {
    for (Entrance& entrance : entrances_) {
      const std::vector<Branch> now = send(entrance);
      entrance.keepsWay = texts(now) == entrance.way;
      entrance.delivers = arrive(entrance, now);
      if (entrance.keepsWay)
        ++met["a way without the failure"];
      else if (entrance.delivers)
        ++met[entrance.isTunnel          ? "a backup of a tunnel"
              : entrance.route.adjacency ? "a backup of an adjacency's label"
                                         : "a backup of a prefix's label"];
    }
  }

  // What was delivered when last looked at must be so still.
  void check() {
    for (Entrance& entrance : entrances_) {
      const SegmentRoute& route = entrance.route;
      // The IGP takes back the segment of a link that has failed.
      if (route.adjacency && !member_.igp.status->adjacencySegmentHas(route.adjacency->key)) continue;
      SCOPED_TRACE(text(entrance.isTunnel ? "the tunnel to " : "the label of ", route.name, ", ", route.label));
      const std::vector<Branch> now = send(entrance);
      if (entrance.keepsWay) {
        EXPECT_EQ(texts(now), entrance.way);
      } else if (std::exchange(entrance.delivers, arrive(entrance, now))) {
        EXPECT_TRUE(entrance.delivers) << listed(texts(now));
      }
    }
  }

 private:
  struct Entrance {
    SegmentRoute route;
    bool isTunnel;
    Lines way{};  // at rest
    bool keepsWay = false, delivers = false;
  };

  std::vector<Branch> send(const Entrance& entrance) const {
    if (!entrance.isTunnel) return walk(network_, node_, {kServiceLabel, entrance.route.label});
    const auto tunnel = member_.tunnelTo(*entrance.route.prefix);
    if (!tunnel) return {{.end = Branch::End::noRoute, .at = node_}};
    return walk(network_, node_, *tunnel, {kServiceLabel});
  }
  static Lines texts(const std::vector<Branch>& branches) {
    Lines lines;
    for (const Branch& branch : branches) lines.insert(text(branch));
    return lines;
  }
  static bool arrive(const Entrance& entrance, const std::vector<Branch>& branches) {
    return std::ranges::all_of(branches, [&](const Branch& branch) {
      return branch.end == Branch::End::arrived && branch.labels == Labels{kServiceLabel} &&
             std::ranges::count(entrance.route.ends(), branch.at);
    });
  }

  const Network& network_;
  const Node node_;
  const Network::Member& member_ = network_[node_];
  std::vector<Entrance> entrances_;
};

}  // namespace Testbed
