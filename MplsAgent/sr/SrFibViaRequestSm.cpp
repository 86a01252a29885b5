/*
 * Keeps the label requests in step with the next-hop table by comparing each entry with the router
 * it was last registered under. A change of one entry and a change of the whole table both end in
 * handleFibVia.
 */
#include "MplsAgent/sr/SrFibViaRequestSm.h"

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SrLabelBindingTableSm");

void SrFibViaRequestSm::handleInitialized() {
  follow<Mpls::SegmentRouting::Status::nhIpTableAttr>(corestoreStatus_, [this](const auto& table, const auto&) {
    watch<Mpls::IntfIpToRouterIdMappingTable::fibViaToIdAttr>(table, [this](const auto& via) { handleFibVia(via); });
    // A copy, because handleFibVia changes the cache during the loop. Going through the old
    // entries withdraws those that the new table lacks.
    const auto registered = fibViaToIdCache_;
    if (table)
      for (const auto& [via, router] : table->fibViaToId()) handleFibVia(via);
    for (const auto& [via, router] : registered) handleFibVia(via);
  });
}

void SrFibViaRequestSm::handleFibVia(const Mpls::FibVia& via) {
  TRACE_HANDLER(via);
  const auto& table = corestoreStatus_->nhIpTable();
  const Mpls::RouterId router = table ? table->fibViaToId(via) : Mpls::RouterId();
  const auto cached = fibViaToIdCache_.extract(via);
  if (router) fibViaToIdCache_.emplace(via, router);
  // If the router changes from B to C, the request under B goes before the one under C is made.
  if (cached && cached.mapped() != router) bindingTableRequests_->removeFibViaRequester(cached.mapped(), via);
  if (router) bindingTableRequests_->updateFibViaRequester(router, via);
}

}  // namespace MplsAgent
