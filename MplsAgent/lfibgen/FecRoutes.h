#pragma once
#include "MplsAgent/state/FecConfig.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/types/Via.h"

namespace MplsAgent {

// What the label routes of a FEC do with a packet: for each of the FEC's vias, and for each label stack that the router
// behind it takes for the FEC, they send it there.
struct FecVias {
  Mpls::ViaSet viaSet;
  bool complete = true;  // every via of the FEC has a router that takes a label
};
FecVias computeViaSetForFec(const FecConfig& fecConfig, const Kiv::Ptr<Mpls::LabelBindingTableColl>& peers);

// What all vias do alike with the incoming label: take it off, or leave it as it is. Else none.
Zonet::MplsLabelAction computeOptimizedLfibLabelAction(const Mpls::ViaSet& viaSet, Zonet::MplsLabel inLabel);

}  // namespace MplsAgent
