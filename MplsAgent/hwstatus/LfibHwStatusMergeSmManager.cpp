/*
 * Builds the chain of machines that leads from the decapsulation LFIB to the merged hardware
 * status. Two mapping machines fill `routes` and `viaSets`, from which come the programmable and,
 * after a delay, the programmed triples. These feed the machine that is given `statuses.decap`,
 * and the last machine joins that with `statuses.transit` into `statuses.system`.
 */
#include "MplsAgent/hwstatus/LfibHwStatusMergeSmManager.h"

#include "MplsAgent/hwstatus/LfibDecapProgrammableSm.h"
#include "MplsAgent/hwstatus/LfibDecapProgrammedSm.h"
#include "MplsAgent/hwstatus/LfibMockDecapLfibHwStatusSm.h"
#include "MplsAgent/hwstatus/LfibRouteKeyViaSetKeyViaKeyMappingSm.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibHwStatusMergeSmManager");

LfibHwStatusMergeSmManager::LfibHwStatusMergeSmManager(
    const TrackedLfib& merged, const Ptr<const Mpls::LfibStatus>& decapLfibStatus, const LfibHwStatuses& statuses,
    const Ptr<LfibRouteKeyViaSetKeyViaKeyMap>& lfibRouteKeyMcastViaSetKeyDecapViaKeyMap,
    const Ptr<Zok::TaskScheduler>& scheduler) {
  TRACE_HANDLER();
  // These collections are the links between the machines. They outlive the constructor through the
  // pointers that the machines hold.
  const auto routes = Lumo::make<Mpls::LfibViaSetKeyRouteKeySetColl>("decapLfibMcastViaSetKeyRouteKeySetColl");
  const auto viaSets = Lumo::make<Mpls::LfibViaKeyViaSetKeySetColl>("decapLfibViaKeyMcastViaSetKeySetColl");
  const auto programmable = Lumo::make<LfibRouteKeyViaSetKeyViaKeyColl>();
  const auto programmed = Lumo::make<LfibDecapProgrammedStatus>();
  // Only the two mapping machines get this backlog's scheduler, so that its state speaks of their
  // work alone.
  const auto firstPass = Lumo::make<Zok::Backlog>(scheduler);

  machines_.run<LfibMcastViaSetKeyRouteKeyMappingSm>(decapLfibStatus, routes, firstPass->scheduler(),
                                                     "LfibMcastViaSetKeyRouteKeyMappingSm");
  machines_.run<LfibViaKeyMcastViaSetKeyMappingSm>(decapLfibStatus, viaSets, firstPass->scheduler(),
                                                   "LfibViaKeyMcastViaSetKeyMappingSm");
  machines_.run<LfibDecapProgrammableSm>(decapLfibStatus, routes, viaSets, programmable);
  // Comes after the mapping machines because it reads `firstPass` at its start. Were the backlog
  // still empty then, with no triple waiting, the initial sync would be declared complete at once.
  machines_.run<LfibDecapProgrammedSm>(programmable, firstPass, programmed, scheduler);
  machines_.run<LfibMockDecapLfibHwStatusSm>(programmed, statuses.decap, scheduler);
  machines_.run<LfibRouteKeyViaSetKeyViaKeyMappingSm>(merged.routes, merged.lfib,
                                                      lfibRouteKeyMcastViaSetKeyDecapViaKeyMap);
  machines_.run<LfibHwStatusMergeSm>(statuses.transit, statuses.decap, merged, statuses.system, scheduler);
}

}  // namespace MplsAgent
