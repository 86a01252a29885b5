/*
 * Builds the chain of state machines that leads from decapLfibStatus to statuses.system. The first
 * machines hand their results on through collections made here, and statuses.decap links the mock
 * to the final merge. Apart from that chain, one machine maps the merged routes for the caller's
 * lfibRouteKeyMcastViaSetKeyDecapViaKeyMap.
 */
#include "MplsAgent/merge/LfibHwStatusMergeSmManager.h"

#include "MplsAgent/decap/LfibDecapProgrammableSm.h"
#include "MplsAgent/decap/LfibDecapProgrammedSm.h"
#include "MplsAgent/decap/LfibMockDecapLfibHwStatusSm.h"
#include "MplsAgent/merge/LfibRouteKeyViaSetKeyViaKeyMappingSm.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibHwStatusMergeSmManager");

LfibHwStatusMergeSmManager::LfibHwStatusMergeSmManager(
    const TrackedLfib& merged, const Kiv::Ptr<const Mpls::LfibStatus>& decapLfibStatus, const LfibHwStatuses& statuses,
    const Kiv::Ptr<LfibRouteKeyViaSetKeyViaKeyMap>& lfibRouteKeyMcastViaSetKeyDecapViaKeyMap,
    const Kiv::Ptr<Zok::TaskScheduler>& scheduler) {
  TRACE_HANDLER();
  // The constructor keeps no handle of its own to these collections, so a machine that uses one
  // later must hold it.
  const auto routes = Lumo::make<Mpls::LfibViaSetKeyRouteKeySetColl>("decapLfibMcastViaSetKeyRouteKeySetColl");
  const auto viaSets = Lumo::make<Mpls::LfibViaKeyViaSetKeySetColl>("decapLfibViaKeyMcastViaSetKeySetColl");
  const auto programmable = Lumo::make<LfibRouteKeyViaSetKeyViaKeyColl>();
  const auto programmed = Lumo::make<LfibDecapProgrammedStatus>();
  // Both mapping machines work on this backlog's scheduler, and LfibDecapProgrammedSm is given the
  // backlog itself beside the outer scheduler. A mapping moved to another scheduler would no
  // longer be covered by it.
  const auto firstPass = Lumo::make<Zok::Backlog>(scheduler);

  machines_.run<LfibMcastViaSetKeyRouteKeyMappingSm>(decapLfibStatus, routes, firstPass->scheduler(),
                                                     "LfibMcastViaSetKeyRouteKeyMappingSm");
  machines_.run<LfibViaKeyMcastViaSetKeyMappingSm>(decapLfibStatus, viaSets, firstPass->scheduler(),
                                                   "LfibViaKeyMcastViaSetKeyMappingSm");
  machines_.run<LfibDecapProgrammableSm>(decapLfibStatus, routes, viaSets, programmable);
  machines_.run<LfibDecapProgrammedSm>(programmable, firstPass, programmed, scheduler);
  machines_.run<LfibMockDecapLfibHwStatusSm>(programmed, statuses.decap, scheduler);
  machines_.run<LfibRouteKeyViaSetKeyViaKeyMappingSm>(merged.routes, merged.lfib,
                                                      lfibRouteKeyMcastViaSetKeyDecapViaKeyMap);
  machines_.run<LfibHwStatusMergeSm>(statuses.transit, statuses.decap, merged, statuses.system, scheduler);
}

}  // namespace MplsAgent
