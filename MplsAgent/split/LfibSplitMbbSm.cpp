/*
 * Works out which children the entries of each held parent refer to in the outputs, and keeps them
 * in holds_. The template has the common flow, and a Step supplies the tables to watch and the way
 * from parent to children: route to via set, via set to via, or via to VLAN mapping. A notice
 * about a held parent or its entry makes processParent() build the list afresh.
 */
#include "MplsAgent/split/LfibSplitMbbSm.h"

namespace MplsAgent {
using Mpls::LfibStatus;

template <class Step>
Trace::Module LfibSplitMbbSm<Step>::traceModule(Step::name, Trace::HandlerName::brief);

template <class Step>
LfibSplitMbbSm<Step>::LfibSplitMbbSm(Ptr<const Parents> heldParents, Ptr<const LfibOutput> output, Ptr<Holds> holds)
    : heldParents_(std::move(heldParents)), output_(std::move(output)), holds_(std::move(holds)) {
  watch<typename Parents::keyAttr>(heldParents_, [this](const Parent& parent) { processParent(parent); });
  for (const LfibSplitType split : reportedSplits)
    Step::tables([&]<class Table>() {
      watch<Table>(output_->lfib(split), [this](const Parent& parent) {
        if (heldParents_->keyHas(parent)) processParent(parent);
      });
    });
}

template <class Step>
void LfibSplitMbbSm<Step>::handleInitialized() {
  TRACE_HANDLER();
  // This first loop reaches parents that still have links but are no longer held, which the second
  // would miss.
  for (const auto& link : holds_->forward()->links()) processParent(link.key);
  for (const auto& link : heldParents_->links()) processParent(link.key);
}

template <class Step>
void LfibSplitMbbSm<Step>::processParent(const Parent& parent) {
  TRACE_HANDLER(parent);
  // The list stays empty for a parent that is not held, and valuesAre() then leaves it no
  // children.
  std::vector<typename Holds::Forward::Value> children;
  if (heldParents_->keyHas(parent))
    for (const LfibSplitType split : reportedSplits) Step::addChildren(*output_->lfib(split), parent, children);
  holds_->valuesAre(parent, children);
}

void RouteToViaSet::addChildren(const LfibStatus& lfib, const Mpls::RouteKey& route,
                                std::vector<Mpls::LfibViaSetKey>& to) {
  if (const auto* found = LfibStatus::lfibRouteAttr::read(lfib, route)) to.push_back(found->viaSetKey);
}

void ViaSetToVia::addChildren(const LfibStatus& lfib, const Mpls::LfibViaSetKey& viaSet,
                              std::vector<Mpls::LfibViaKey>& to) {
  const auto* found = LfibStatus::viaSetAttr::read(lfib, viaSet);
  if (!found) return;
  for (const Mpls::LfibViaKey& via : found->viaAndBackupKey())
    if (via) to.push_back(via);
}

void ViaToDot1qVlan::addChildren(const LfibStatus& lfib, const Mpls::LfibViaKey& via,
                                 std::vector<Mpls::LfibDot1qTagToVlanKey>& to) {
  if (const auto key = lfibStatusDot1qTagToVlanKey(lfib, via)) to.push_back(key);
}

// The template's bodies are in this file alone, so a new Step needs its own line here or linking
// fails.
template class LfibSplitMbbSm<RouteToViaSet>;
template class LfibSplitMbbSm<ViaSetToVia>;
template class LfibSplitMbbSm<ViaToDot1qVlan>;

}  // namespace MplsAgent
