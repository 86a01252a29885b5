/*
 * Keeps two lookup entries in step with the routing flags of two configs: both watches, and the
 * start, lead to update(), which adds or removes the entry of one IP family.
 */
#include "MplsAgent/agent/RoutingConfigReactor.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("RoutingConfigReactor");

RoutingConfigReactor::RoutingConfigReactor(Ptr<const Routing::ConfigGen> config, Ptr<const Routing::ConfigGen> config6,
                                           Ptr<Mpls::LfibIpLookupStatus> lfibIpLookupStatus)
    : config_(std::move(config)), config6_(std::move(config6)), lfibIpLookupStatus_(std::move(lfibIpLookupStatus)) {
  watch<Routing::ConfigGen::routingAttr>(config_, [this] { handleConfig(); });
  watch<Routing::ConfigGen::routingAttr>(config6_, [this] { handleConfig6(); });
}

void RoutingConfigReactor::handleInitialized() {
  // The flags are also read at the start, so an entry left by an earlier run goes if routing was
  // turned off meanwhile.
  handleConfig();
  handleConfig6();
}

void RoutingConfigReactor::handleConfig() {
  TRACE_HANDLER();
  TRACE_DECISION("config={}", config_->routing());
  // Label 0 is the explicit null of IPv4, and label 2 below that of IPv6.
  update(config_->routing(), {.label = 0, .vrfName = L3::DEFAULT_NS, .payloadType = Mpls::PayloadType::ipv4_});
}

void RoutingConfigReactor::handleConfig6() {
  TRACE_HANDLER();
  TRACE_DECISION("config6={}", config6_->routing());
  update(config6_->routing(), {.label = 2, .vrfName = L3::DEFAULT_NS, .payloadType = Mpls::PayloadType::ipv6_});
}

void RoutingConfigReactor::update(bool routing, const Mpls::LfibIpLookupStatusLabelVrfAf& explicitNull) {
  if (routing)
    lfibIpLookupStatus_->labelVrfAfIs(explicitNull);
  else
    lfibIpLookupStatus_->labelVrfAfDel(explicitNull);
}

}  // namespace MplsAgent
