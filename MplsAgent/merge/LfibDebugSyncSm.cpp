/*
 * Mirrors label entries from several via tables of one LFIB status into the matching tables of
 * another. The constructor and handleInitialized both go through the table pairs of viaKinds, so
 * the notices and the first copy cover the same kinds. Either way handleVia works from what the
 * input holds at that moment.
 */
#include "MplsAgent/merge/LfibDebugSyncSm.h"

#include "MplsAgent/state/LabelRoute.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("LfibDebugSyncSm");

// Calls f<In, Out>(type) for each kind of via that is copied, from table In of lfibIn_ to table Out of lfibOut_.
void viaKinds(auto f) {
  using In = Mpls::LfibCorestoreStatus;
  using Out = Mpls::LfibStatus;
  using enum Mpls::LfibViaType;
  f.template operator()<In::ipLookupViaAttr, Out::ipLookupViaAttr>(ipLookup);
  f.template operator()<In::vlanViaAttr, Out::vlanViaAttr>(vlan);
  f.template operator()<In::vlanFloodViaAttr, Out::evpnVlanFloodViaAttr>(evpnVlanFlood);
  f.template operator()<In::ethernetSegmentFilterViaAttr, Out::evpnEthernetSegmentFilterViaAttr>(
      evpnEthernetSegmentFilter);
  f.template operator()<In::extFecViaAttr, Out::extFecViaAttr>(extFec);
}

}  // namespace

LfibDebugSyncSm::LfibDebugSyncSm(Mpls::LFib::Source source, Ptr<const Mpls::LfibCorestoreStatus> lfibIn,
                                 Ptr<Mpls::LfibStatus> lfibOut)
    : source_(source), lfibIn_(std::move(lfibIn)), lfibOut_(std::move(lfibOut)) {
  viaKinds([&]<class In, class Out>(Mpls::LfibViaType type) {
    watch<In>(lfibIn_, [this, type](Zonet::MplsLabel label) { handleVia<In, Out>(type, label); });
  });
}

void LfibDebugSyncSm::handleInitialized() {
  TRACE_HANDLER();
  // A label with entries in several tables is handled once for each, in the order of viaKinds: of
  // an ipLookup and an extFec entry, extFec comes last.
  viaKinds([&]<class In, class Out>(Mpls::LfibViaType type) {
    for (const Zonet::MplsLabel label : ascendingLabels<In>(*lfibIn_)) handleVia<In, Out>(type, label);
  });
}

template <class In, class Out>
void LfibDebugSyncSm::handleVia(Mpls::LfibViaType viaType, Zonet::MplsLabel label) {
  TRACE_HANDLER(viaType, label);
  using Via = typename Out::Before;
  syncLabelRoute<Out>(*lfibOut_, source_, viaType, label, [&]() -> std::optional<Via> {
    const auto* entry = In::read(*lfibIn_, label);
    if (!entry) return {};
    // Fields are passed on by position without the label, so those of the input entry must stand
    // in the order of Via's members after the first.
    return entry->withFields([](Zonet::MplsLabel, const auto&... field) { return Via{{}, field...}; });
  });
}

}  // namespace MplsAgent
