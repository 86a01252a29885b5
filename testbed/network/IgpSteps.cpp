/*
 * Works out how to bring an IGP player and the FIB from what they publish to what a view asks for.
 * Nothing is written here: newsOf() has a Difference compare each table with the view and collects
 * the writes and deletions as steps, sorted by kind of news, and stepsTo() strings them together.
 * The caller runs the steps later and may spread them over time, so igp and fib must still exist
 * then; the view need not.
 */
#include <algorithm>

#include "testbed/network/IgpView.h"

namespace Testbed {
namespace {

using Mpls::SegmentRouting::PrefixAlgoKey;

// Writes all that the view has, as an equal write is no news, and takes away what it lacks.
struct Difference {
  // A step runs when the Difference is gone, so it must not use this: steps copy values and
  // pointers, and refer to nothing but the player and the FIB.
  void add(Step step) { steps.push_back(std::move(step)); }

  void ofRouter() {
    const auto status = igp.status;
    add([=, self = view.self] { status->igpRtrIdIs(self); });
    add([=, self = view.self] { status->routerIdIs(self); });
    add([=, srgb = view.router.srgb] { status->srgbIs(srgb); });
    add([=, on = view.router.fastReroute] { status->v4FrrEnabledIs(on); });
    // IPv6 fast reroute needs IS-IS: with another protocol this writes false even if the router
    // has fast reroute on.
    add([=, on = view.router.fastReroute && igp.protocol == Mpls::Protocol::isis] { status->v6FrrEnabledIs(on); });
    // Made just when there is none, as a new table would drop what the old one holds.
    if (!status->peerReachabilityTable())
      add([=] { status->peerReachabilityTableIs(Lumo::make<Mpls::SegmentRouting::IpReachabilityTable>()); });
    for (const auto& prefix : view.ownPrefixes) add([=] { status->localReachabilityIs(prefix, true); });
    for (const auto& own : status->localReachability())
      if (!view.ownPrefixes.contains(own.k)) add([=] { status->localReachabilityDel(own.k); });
  }

  void ofNeighbours() {
    for (const auto& each : view.neighbours) add([=, &player = igp] { player.neighbourIs(each.first, each.second); });
    // Without the table there are no old neighbours, and nothing has to go.
    if (const auto table = igp.status->nhIpTable())
      for (const auto& each : table->fibViaToId())
        if (!view.neighbours.contains(each.k))
          add([=, isLast = !knows(each.k.nextHop)] {
            table->fibViaToIdDel(each.k);
            // Parallel links can share the address: if fe80::1 leaves Ethernet2 but stays on
            // Ethernet1, the via goes and the address keeps its id.
            if (isLast) table->intfIpToIdDel(each.k.nextHop);
          });
  }
  // A neighbour has the same link-local address on parallel links.
  bool knows(const Zonet::IpGenAddr& address) const {
    return std::ranges::any_of(view.neighbours, [&](const auto& each) { return each.first.nextHop == address; });
  }

  void ofGlobalBlocks() {
    for (const auto& each : view.globalBlocks)
      add([=, &player = igp] { player.globalBlockIs(each.first, each.second); });
    for (const auto& block : igp.tables->globalBlock())
      if (!view.globalBlocks.contains(block.key()))
        add([=, tables = igp.tables] { tables->globalBlockDel(block.key()); });
  }

  void ofPrefixSegments() {
    for (const auto& each : view.prefixSegments)
      add([=, &player = igp] { player.prefixSegmentIs(each.first, each.second); });
    const auto check = [this](const PrefixAlgoKey& key) {
      if (!view.prefixSegments.contains(key)) add([key, &player = igp] { player.prefixSegmentDel(key); });
    };
    // Segments lie in two tables. The keys of the first are widened to a PrefixAlgoKey with the
    // default algorithm, so one look-up in the view serves both.
    for (const auto& segment : igp.tables->prefixSegment()) check({segment.key()});
    for (const auto& segment : igp.tables->prefixSegmentWithAlgo()) check(segment.key());
  }

  // The tables of another router that has nothing left go as a whole.
  void ofOrigins() {
    const auto status = igp.status;
    for (const auto& each : view.flags)
      add([=, &player = igp] { player.originatorIs(each.first.key, each.first.router, each.second); });
    for (const auto& origin : view.origins)
      add([=] { status->peerOrigPfxTableIs(origin.router)->peerOrigPfxListIs(origin.key); });
    for (const auto& table : status->pfxSegmentFlagsTable()) {
      const Mpls::RouterId router = table.routerId();
      if (isGone(router)) {
        add([=] { status->pfxSegmentFlagsTableDel(router); });
        continue;
      }
      for (const auto& each : table.pfxSegmentFlagData())
        if (!view.flags.contains({router, each.k}))
          add([=] { status->pfxSegmentFlagsTableIs(router)->pfxSegmentFlagDataDel(each.k); });
    }
    for (const auto& table : status->peerOrigPfxTable()) {
      const Mpls::RouterId router = table.routerId();
      if (isGone(router)) {
        add([=] { status->peerOrigPfxTableDel(router); });
        continue;
      }
      for (const PrefixAlgoKey& key : table.peerOrigPfxList())
        if (!view.origins.contains({router, key}))
          add([=] { status->peerOrigPfxTableIs(router)->peerOrigPfxListDel(key); });
    }
  }
  // Goes by the origins alone, for both kinds of table. The router itself is never gone, so its
  // tables lose single entries at most.
  bool isGone(const Mpls::RouterId& router) const {
    return router != view.self && std::none_of(view.origins.begin(), view.origins.end(),
                                               [&](const IgpView::Origin& origin) { return origin.router == router; });
  }

  void ofRoutes() {
    for (const auto& each : view.routes)
      add([key = each.first, route = each.second, &player = igp] {
        // A route without a FEC id stands for pop and look-up, which needs just the prefix.
        route.fecId ? player.routeIs(key, route.fecId, route.metric, route.deferred)
                    : player.popAndLookupIs(key.prefix);
      });
    const auto check = [this](const PrefixAlgoKey& key) {
      if (!view.routes.contains(key)) add([key, &player = igp] { player.routeDel(key); });
    };
    for (const auto& route : igp.tables->srRoute()) check({route.key()});
    for (const auto& route : igp.tables->srRouteForPfxAlgo()) check(route.key());
  }

  void ofAdjacencySegments() {
    for (const auto& each : view.adjacencySegments)
      add([=, &player = igp] { player.adjacencySegmentIs(each.first, each.second); });
    for (const auto& segment : igp.status->adjacencySegment())
      if (!view.adjacencySegments.contains(segment.key()))
        add([status = igp.status, key = segment.key()] { status->adjacencySegmentDel(key); });
    ofTable<Memtab::SegmentRouting::Status::v4AdjSegmentAttr>(igp.tables, view.v4AdjSegments);
    ofTable<Memtab::SegmentRouting::Status::v6AdjSegmentAttr>(igp.tables, view.v6AdjSegments);
  }

  void ofAdjacencies(const Fib& fib) {
    for (const auto& each : view.fecs) add([&fib, fec = each.second] { fib.adjacencyIs(fec); });
  }
  // A kind of news of its own, so that the removals can come at another time than the new
  // adjacencies. isOwn keeps the steps off adjacencies that others have put into the same FIB.
  void ofGoneAdjacencies(const Fib& fib, const std::function<bool(Fib::FecId)>& isOwn) {
    // The ids just pick a table for each family; the check of af() keeps an entry from being
    // handled under both, should the two share one.
    for (const Fib::FecId ofFamily : {Fib::FecId{1}, Fib::ipv6Id(1)})
      for (const auto& fec : fib.tableOf(ofFamily).fec())
        if (fec.key().af() == ofFamily.af() && isOwn(fec.key()) && !view.fecs.contains(fec.key()))
          add([&fib, id = fec.key()] { fib.adjacencyDel(id); });
  }

  // Expects wanted to be keyed by what value.key() returns; with another key an entry would be
  // written and then deleted.
  template <class Table>
  void ofTable(const auto& entity, const auto& wanted) {
    for (const auto& each : wanted) add([entity, value = each.second] { Table::is(*entity, value); });
    for (const auto& value : Table::of(*entity))
      if (!wanted.contains(value.key())) add([entity, key = value.key()] { Table::del(*entity, key); });
  }

  const IgpView& view;
  const Igp& igp;
  std::vector<Step>& steps;
};

}  // namespace

std::map<News, std::vector<Step>> newsOf(const IgpView& view, const Igp& igp, const Fib& fib,
                                         const std::function<bool(Fib::FecId)>& isOwn) {
  std::map<News, std::vector<Step>> news;
  // Asking twice for the same kind appends to one list, so the origins follow the prefix segments.
  // References into a std::map stay good as it grows.
  const auto about = [&](News kind) { return Difference{view, igp, news[kind]}; };
  about(News::router).ofRouter();
  about(News::neighbours).ofNeighbours();
  about(News::globalBlocks).ofGlobalBlocks();
  about(News::prefixSegments).ofPrefixSegments();
  about(News::prefixSegments).ofOrigins();
  about(News::routes).ofRoutes();
  about(News::adjacencySegments).ofAdjacencySegments();
  about(News::adjacencies).ofAdjacencies(fib);
  about(News::goneAdjacencies).ofGoneAdjacencies(fib, isOwn);
  return news;
}

std::vector<Step> stepsTo(const IgpView& view, const Igp& igp, const Fib& fib,
                          const std::function<bool(Fib::FecId)>& isOwn) {
  std::vector<Step> all;
  // The map goes by the order of the News values, not by that of the calls in newsOf(), so the
  // enumeration decides what is written first.
  for (auto& [kind, steps] : newsOf(view, igp, fib, isOwn)) std::ranges::move(steps, back_inserter(all));
  return all;
}

}  // namespace Testbed
