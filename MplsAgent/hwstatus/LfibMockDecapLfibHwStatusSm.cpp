/*
 * Derives the hardware status of the decapsulation LFIB from the relation of programmed triples. A
 * notice brings only a key; the handler then asks the relation whether that key still has a link,
 * so additions, removals and repeated notices take the same path. Both handlers end in update(),
 * which writes an entry or, once the initial sync is complete, deletes it. Deletions held back
 * until then are made up for by the walks of maybeClearStaleOutput().
 */
#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatusSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibMockDecapLfibHwStatusSm");

using Mpls::LfibHwStatus;

LfibMockDecapLfibHwStatusSm::LfibMockDecapLfibHwStatusSm(Ptr<const LfibDecapProgrammedStatus> decapProgrammedStatus,
                                                         Ptr<LfibHwStatus> decapLfibHwStatus,
                                                         Ptr<Zok::TaskScheduler> scheduler)
    : decapProgrammedStatus_(std::move(decapProgrammedStatus)),
      decapLfibHwStatus_(std::move(decapLfibHwStatus)),
      walks_(this, std::move(scheduler), "LfibMockDecapLfibHwStatusSm") {
  using Programmed = decltype(LfibDecapProgrammedStatus::programmed);
  watch<Programmed::Forward::keyAttr>(decapProgrammedStatus_->programmedRouteKey(),
                                      [this](const Mpls::RouteKey& key) { handleProgrammedRouteKey(key); });
  watch<Programmed::Reverse::keyAttr>(decapProgrammedStatus_->programmedViaSetKeyViaKey(),
                                      [this](const LfibViaSetKeyViaKey& key) { handleProgrammedViaSetKeyViaKey(key); });
  watch<LfibDecapProgrammedStatus::initialSyncCompleteAttr>(decapProgrammedStatus_,
                                                            [this] { maybeClearStaleOutput(); });
}

void LfibMockDecapLfibHwStatusSm::handleInitialized() {
  TRACE_HANDLER();
  // The sync may already be complete when the machine starts, so the flag is checked here as well
  // as on its notice.
  maybeClearStaleOutput();
  for (const auto& [routeKey, pair] : decapProgrammedStatus_->programmedRouteKey()->links()) {
    handleProgrammedRouteKey(routeKey);
    handleProgrammedViaSetKeyViaKey(pair);
  }
}

void LfibMockDecapLfibHwStatusSm::handleProgrammedRouteKey(const Mpls::RouteKey& key) {
  TRACE_HANDLER(key);
  // One link is enough: a route with vias A and B programmed keeps its entry when the link to A
  // goes. Without any link the entry is deleted, not rewritten with unprogrammed = true.
  update<LfibHwStatus::unprogrammedRouteAttr>({.routeKey = key, .unprogrammed = false},
                                              decapProgrammedStatus_->programmed.keyHas(key));
}

void LfibMockDecapLfibHwStatusSm::handleProgrammedViaSetKeyViaKey(const LfibViaSetKeyViaKey& key) {
  TRACE_HANDLER(key.viaSetKey, key.viaKey);
  update<LfibHwStatus::mcastViaAttr>({.infoKey = key, .programmed = true},
                                     decapProgrammedStatus_->programmed.valueHas(key));
}

void LfibMockDecapLfibHwStatusSm::maybeClearStaleOutput() {
  TRACE_HANDLER();
  if (!decapProgrammedStatus_->initialSyncComplete()) return;
  // The walks go over the status and not over the relation, because a stale entry has no link
  // there that could give a notice. The handler tests each entry at the time of its visit and
  // keeps those that have a link by then.
  walks_.add(decapLfibHwStatus_->unprogrammedRoute(),
             [this](const auto& info) { handleProgrammedRouteKey(info.key()); });
  walks_.add(decapLfibHwStatus_->mcastVia(), [this](const auto& info) { handleProgrammedViaSetKeyViaKey(info.key()); });
}

template <class Table>
void LfibMockDecapLfibHwStatusSm::update(const typename Table::Before& entry, bool programmed) {
  TRACE_AT(5, "Create: {}", programmed);
  if (programmed)
    Table::is(*decapLfibHwStatus_, entry);
  else if (decapProgrammedStatus_->initialSyncComplete())
    Table::del(*decapLfibHwStatus_, entry.key());
  else
    TRACE_AT(5, "Not deleting since initialSyncComplete is false");
}

}  // namespace MplsAgent
