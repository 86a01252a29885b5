#include "MplsAgent/lfibgen/FecVias.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using Zonet::MplsLabelAction;

TRACE_MODULE("LfibGenSm");

static constexpr uint8_t kViaCode = 2;  // as the hardware agents know the vias of label routes

// False when the router takes no label.
static bool populateViaSetForPeer(const Mpls::LabelBindingTable* peer, const Mpls::FwdEqvClass& fec,
                                  const Mpls::FibVia& fibVia, Mpls::ViaSet& viaSet) {
  if (!peer) {
    TRACE_DECISION("      no binding table");
    return false;
  }
  const auto binding = peer->binding(fec);
  if (!binding) {
    TRACE_DECISION("      no binding for FEC");
    return false;
  }
  if (peer->filteredFec(fec)) {
    TRACE_DECISION("      FEC is filtered");
    return false;
  }
  const auto stacks = binding->mplsLs();
  for (const Mpls::MplsDynamicLabelStack& stack : stacks) {
    const bool pops = stack.top() == Zonet::MplsLabel::implicitNull;
    viaSet.viaIs({.nextHop = fibVia.nextHop,
                  .labelAction = pops ? MplsLabelAction::pop : MplsLabelAction::swap,
                  .labelStack = stack,
                  .intf = fibVia.intf,
                  .payloadType = Mpls::PayloadType::automatic,
                  .fibViaFlag = fibVia.flag,
                  .code = kViaCode,
                  .weight = fibVia.weight});
  }
  return !stacks.empty();
}

FecVias computeViaSetForFec(const FecConfig& fecConfig, const Kiv::Ptr<Mpls::LabelBindingTableColl>& peers) {
  FecVias result;
  for (const Mpls::FibVia& via : fecConfig.via()) {
    const Mpls::RouterId router = fecConfig.viaRouterIdMapping(via);
    TRACE_DECISION("   via: {} intf {}      downstream LSR: {}", via.nextHop, via.intf.shortName(), router);
    const auto peer = peers && router ? peers->bindingTable(router) : nullptr;
    const bool usable = router && populateViaSetForPeer(peer.get(), fecConfig.fwdEqvClass(), via, result.viaSet);
    result.complete = result.complete && usable;
  }
  return result;
}

MplsLabelAction computeOptimizedLfibLabelAction(const Mpls::ViaSet& viaSet, Zonet::MplsLabel inLabel) {
  bool allViasPop = true, allViasForward = true;
  for (const Mpls::Via& via : viaSet.via()) {
    allViasPop = allViasPop && via.labelAction == MplsLabelAction::pop;
    allViasForward = allViasForward && via.labelAction == MplsLabelAction::swap && via.labelStack.top() == inLabel;
  }
  TRACE_DECISION("  allViasPop: {} allViasForward: {}", allViasPop, allViasForward);
  return allViasPop ? MplsLabelAction::pop : allViasForward ? MplsLabelAction::forward : MplsLabelAction::none;
}

}  // namespace MplsAgent
