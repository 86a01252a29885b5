/*
 * Ties the life of the static multicast machine to the resolver's answers for the default VRF. The
 * start and each change of that VRF run the same handler, which first renews the request and then
 * either ensures both machines or drops them.
 */
#include "MplsAgent/staticconfig/LfibMulticastStaticConfigSmManager.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("Mpls");

LfibMulticastStaticConfigSmManager::LfibMulticastStaticConfigSmManager(StaticMulticastInputs inputs,
                                                                       Ptr<Routing::NexthopConfig> nexthopConfig,
                                                                       Ptr<const Routing::NexthopStatus> nexthopStatus,
                                                                       Ptr<Mpls::LfibStatus> lfibOut,
                                                                       Ptr<Zok::TaskScheduler> scheduler)
    : in_(std::move(inputs)),
      nexthopConfig_(std::move(nexthopConfig)),
      nexthopStatus_(std::move(nexthopStatus)),
      lfibOut_(std::move(lfibOut)),
      scheduler_(std::move(scheduler)) {
  watch<Routing::NexthopStatus::vrfAttr>(nexthopStatus_,
                                         [this](const L3::VrfName& vrf) { handleMulticastNexthopVrf(vrf); });
}

// Asks the resolver to serve the VRF even if there are answers for it: they may be left from an earlier run.
void LfibMulticastStaticConfigSmManager::handleMulticastNexthopVrf(const L3::VrfName& vrf) {
  TRACE_HANDLER(vrf);
  if (vrf != L3::DEFAULT_NS) return;
  const auto requests = nexthopConfig_->vrfIs(vrf, Routing::NexthopStatusFecIdType::fibFecId);
  if (const auto answers = nexthopStatus_->vrf(vrf)) {
    // The helper and the route machine must get the same backlog, as the route machine watches it
    // for next hops to look at again.
    const auto backlog = Lumo::make<Routing::NexthopBacklog>();
    staticMulticastFibMonitorHelperSm_.ensure("mplsMulticast", answers, backlog, in_.adjacencies, scheduler_);
    lfibMulticastStaticConfigSm_.ensure(in_, requests, backlog, answers, lfibOut_, scheduler_);
  } else {
    // The reverse of the order above: the route machine goes before the helper that shares its
    // backlog.
    lfibMulticastStaticConfigSm_.drop();
    staticMulticastFibMonitorHelperSm_.drop();
  }
}

}  // namespace MplsAgent
