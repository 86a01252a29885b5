#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/status/LfibIpLookupStatus.h"
#include "platform/routing/RoutingConfig.h"

namespace MplsAgent {

// Lists the explicit-null labels of IPv4 and IPv6 in LfibIpLookupStatus, each while the device forwards packets of that
// family: a packet under such a label is looked up in the default VRF. The entries stay when the machine ends.
class RoutingConfigReactor final : public Kiv::StateMachine {
 public:
  RoutingConfigReactor(Ptr<const Routing::ConfigGen> config, Ptr<const Routing::ConfigGen> config6,
                       Ptr<Mpls::LfibIpLookupStatus> lfibIpLookupStatus);

 private:
  void handleInitialized() override;
  void handleConfig();
  void handleConfig6();
  void update(bool routing, const Mpls::LfibIpLookupStatusLabelVrfAf& explicitNull);

  const Ptr<const Routing::ConfigGen> config_, config6_;
  const Ptr<Mpls::LfibIpLookupStatus> lfibIpLookupStatus_;
};

}  // namespace MplsAgent
