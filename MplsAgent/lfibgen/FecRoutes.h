#pragma once
#include "MplsAgent/state/FecConfig.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/types/Via.h"
#include "platform/mpls/writer/ConsolidatedLfibRoute.h"

// What the label routes of a FEC look like.

namespace MplsAgent {

// Where packets of the FEC go: over each of its vias, once for each label stack that the router behind it takes.
struct FecVias {
  // Adds a via of the FEC. `router` is the LSR behind the via; the empty id while that LSR is not known.
  void add(Mpls::LFib::Source source, const Mpls::FwdEqvClass& fec, const Mpls::FibVia& via,
           const Mpls::RouterId& router, const Ptr<Mpls::LabelBindingTableColl>& peers);
  // The FEC has vias, and is a filteredFec in the binding tables of the routers behind all of them.
  bool allFiltered() const { return filtered && filtered == fibVias; }

  Mpls::ViaSet viaSet;
  bool complete = true;  // every via of the FEC has a router that takes a label
  uint32_t fibVias = 0, filtered = 0;
};
FecVias computeViaSetForFec(Mpls::LFib::Source source, const FecConfig& fecConfig,
                            const Ptr<Mpls::LabelBindingTableColl>& peers);

// The label action of an optimised route: pop when all vias take the incoming label off, forward when all vias leave it
// as it is. Otherwise none: the route can't be optimised.
Zonet::MplsLabelAction computeOptimizedLfibLabelAction(const Mpls::ViaSet& viaSet, Zonet::MplsLabel inLabel);

// A single via for the FEC's tunnel, which points to the FEC's adjacency in the FIB instead of listing viaSet. Empty
// when the vias of viaSet don't all put the same label on a packet, or when the FEC has no adjacency. viaSet must not
// be empty.
Mpls::ViaSet computeOptimizedTunnelVia(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool convertFecId);

// The route lists its vias; ucmp: their weights count.
Mpls::ConsolidatedLfibRoute computeUnOptimizedLfibRoute(Mpls::LFib::Source source, const FecConfig& fecConfig,
                                                        Zonet::MplsLabel inLabel, const Mpls::ViaSet& viaSet,
                                                        bool ucmp);
// The route points to the FEC's adjacency in the FIB, which has the same vias, or to its TI-LFA tunnel.
Mpls::ConsolidatedLfibRoute computeOptimizedLfibRoute(Mpls::LFib::Source source, const FecConfig& fecConfig,
                                                      Zonet::MplsLabel inLabel, Zonet::MplsLabelAction action);
// The route takes the label off and looks the packet up.
Mpls::ConsolidatedLfibRoute computePopAndLookupRoute(Mpls::LFib::Source source, const Mpls::FwdEqvClass& fec,
                                                     Zonet::MplsLabel inLabel);

}  // namespace MplsAgent
