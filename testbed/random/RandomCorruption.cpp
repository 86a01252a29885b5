/*
 * Makes random entries of many shared tables unreadable and restores them later. The constructor
 * registers one action for each table; running it corrupts an entry and leaves a matching repair
 * behind. change() picks between the two, and mend() works off the repairs until none is left.
 */
#include "testbed/random/RandomCorruption.h"

#include "testbed/Bgp.h"
#include "testbed/CspfService.h"
#include "testbed/Fib.h"
#include "testbed/Hardware.h"
#include "testbed/Igp.h"
#include "testbed/Ldp.h"
#include "testbed/Links.h"
#include "testbed/Vrfs.h"

namespace Testbed {

template <class Table, class Entity>
void RandomCorruption::add(const Ptr<Entity>& entity,
                           typename KivMemtab::Table<typename Table::Before>::Control& control) {
  // The closure holds `this` and a reference to the control, so the player must stay at its
  // address and the control must outlive it. Keys are gathered at each run, as the entries come
  // and go.
  corruptions_.push_back([this, entity, &control] {
    std::vector<typename Table::Key> keys;
    Table::forEach(*entity, [&](const auto& entry) { keys.push_back(entry.key()); });
    if (keys.empty()) return;
    const auto key = any(keys);
    control.corruptIs(key);
    repairs_.push_back([entity, &control, key] {
      // The mark has to go first, or the entry couldn't be read back. An entry that has been
      // deleted meanwhile is not revived.
      control.corruptDel(key);
      if (const auto entry = Table::find(*entity, key)) Table::del(*entity, key), Table::is(*entity, *entry);
    });
  });
}

// ADD(tables, srRoute) passes the type srRouteAttr of the entity and the result of its
// srRouteControl().
#define ADD(entity, x) add<std::remove_cvref_t<decltype(*entity)>::x##Attr>(entity, entity->x##Control())

RandomCorruption::RandomCorruption(const Router& router, std::mt19937& numbers) : Dice{numbers} {
  const Bgp bgp(router);
  for (const auto& bindings : {Ldp(router).bindings, bgp.lu.bindings, bgp.luPeerBindings}) {
    ADD(bindings, localLbtLabel);
    ADD(bindings, localLbtFilteredFec);
    ADD(bindings, localLbtFecLabelSetFlags);
    ADD(bindings, peerLbtLabel);
  }
  ADD(bgp.lu.prefixes, prefixViaSetIndex);
  ADD(bgp.lu.viaSets, viaSet);

  for (const Mpls::Protocol protocol : {Mpls::Protocol::isis, Mpls::Protocol::ospf}) {
    const auto tables = Igp(router, protocol).tables;
    ADD(tables, prefixSegment);
    ADD(tables, prefixSegmentWithAlgo);
    ADD(tables, globalBlock);
    ADD(tables, srRoute);
    ADD(tables, srRouteForPfxAlgo);
    ADD(tables, v4AdjSegment);
    ADD(tables, flexAlgoConstraint);
  }
  const CspfService cspf(router);
  ADD(cspf.status, pqInfo);
  ADD(cspf.status, pathStatus);

  const Fib fib(router);
  ADD(fib.routes, route);
  // The id only selects a table; any adjacency in it may be hit.
  for (const Fib::FecId id : {Fib::FecId{1}, Fib::ipv6Id(1)}) {
    const Ptr<Memtab::Fib::AdjacencyTable> adjacencies(&fib.tableOf(id));
    ADD(adjacencies, fec);
  }

  for (const char* agent : {"rsvp", "bgpL2Evpn", "bgpL3Vpn", "mldp"}) {
    const auto lfib = router.lfibOf(agent);
    ADD(lfib, lfibRoute);
    ADD(lfib, viaSet);
    ADD(lfib, mplsVia);
    ADD(lfib, ipLookupVia);
  }
  const Hardware hardware(router);
  ADD(hardware.status, unprogrammedRoute);
  ADD(hardware.status, viaSet);
  const Vrfs vrfs(router);
  ADD(vrfs.ids, vrfIdToName);
  ADD(vrfs.interfaces, vrfIntfId);
  const Links links(router);
  ADD(links.groups, nexthopGroupEntry);
}

// While repairs are outstanding, one call in three repairs; otherwise each table is equally
// likely, whatever its size.
void RandomCorruption::change() { repairs_.empty() || !oneIn(3) ? any(corruptions_)() : repairOne(); }

void RandomCorruption::mend() {
  while (!repairs_.empty()) repairOne();
}

void RandomCorruption::repairOne() {
  std::swap(repairs_[below(repairs_.size())], repairs_.back());
  // The repair leaves the list before it runs, because its writes can raise notices that call
  // change() and alter the list. The list must not be empty here, which both callers check.
  const auto repair = std::move(repairs_.back());
  repairs_.pop_back();
  repair();
}

}  // namespace Testbed
