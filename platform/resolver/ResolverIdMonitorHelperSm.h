/*
 * Ties the base machine to the vias that the resolver publishes: a change under a resolver id
 * becomes a call of handleVias, and viasIdOf takes the same number from an answer.
 */
#pragma once
#include "platform/resolver/NexthopMonitorSm.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"

namespace Routing {

// The NexthopMonitorSm of a client that finds the vias of an answer by its resolver id.
class ResolverIdMonitorHelperSm final : public NexthopMonitorSm {
 public:
  ResolverIdMonitorHelperSm(const Lumo::String& client, Ptr<const NexthopVrfStatus> status, Ptr<NexthopBacklog> backlog,
                            const Ptr<const NexthopResolverVrfForwardingStatus>& forwardingStatus,
                            const Ptr<Zok::TaskScheduler>& scheduler, Ptr<const NexthopVrfConfig> asked = nullptr)
      : NexthopMonitorSm(client + "-ResolverIdMonitor", std::move(status), std::move(backlog), scheduler,
                         std::move(asked)) {
    // Ids are matched by number alone, so forwardingStatus must come from the same resolver and
    // VRF as the answers.
    watch<NexthopResolverVrfForwardingStatus::nexthopResolverIdViaAttr>(
        forwardingStatus, [this](const ResolverId& id) { handleVias({id.value}); });
  }

 private:
  // Resolver id 0 gives the ViasId that names none.
  ViasId viasIdOf(const NexthopStatusEntry& answer) const override { return {answer.resolverId.value}; }
};

}  // namespace Routing
