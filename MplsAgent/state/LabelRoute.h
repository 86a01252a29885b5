#pragma once
#include <algorithm>
#include <vector>

#include "platform/mpls/lfib/LfibStatus.h"

// For sources that are configured label by label.
namespace MplsAgent {

// Gives a label its route, with a via set that holds this via alone, or, without a via, takes all three away. The via
// set and the via are numbered by the label, so labels share nothing and need no allocator.
template <class Table>
void labelRouteIs(Mpls::LfibStatus& lfib, Mpls::LFib::Source source, Mpls::LfibViaType viaType, Zonet::MplsLabel label,
                  std::optional<typename Table::Before> via) {
  const auto routeKey = Mpls::RouteKey::fromLabel(label);
  const Mpls::LfibViaSetKey viaSetKey{label.value(), source};
  const Mpls::LfibViaKey viaKey{source, viaType, label.value()};
  if (!via) {
    lfib.lfibRouteDel(routeKey);
    lfib.viaSetDel(viaSetKey);
    Table::del(lfib, viaKey);
    return;
  }
  Mpls::LfibViaSet viaSet(viaSetKey);
  viaSet.viaKeyIs(0, viaKey);
  via->viaKey = viaKey;
  lfib.lfibRouteIs({.routeKey = routeKey, .viaSetKey = viaSetKey, .source = source});
  lfib.viaSetIs(std::move(viaSet));
  Table::is(lfib, std::move(*via));
}

// The same with the via that configured() returns. A watcher of one of the three writes may change the configuration,
// and the remaining writes then overwrite part of the newer route. So all three are repeated until configured() returns
// the same before and after them.
template <class Table>
void syncLabelRoute(Mpls::LfibStatus& lfib, Mpls::LFib::Source source, Mpls::LfibViaType viaType,
                    Zonet::MplsLabel label, auto configured) {
  std::optional<typename Table::Before> via;
  do {
    via = configured();
    labelRouteIs<Table>(lfib, source, viaType, label, via);
  } while (via != configured());
}

// The labels of a table's entries, the lowest first.
template <class Table>
std::vector<Zonet::MplsLabel> ascendingLabels(const auto& entity) {
  std::vector<Zonet::MplsLabel> labels;
  Table::forEach(entity, [&](const auto& entry) { labels.push_back(entry.label); });
  std::ranges::sort(labels);
  return labels;
}

}  // namespace MplsAgent
