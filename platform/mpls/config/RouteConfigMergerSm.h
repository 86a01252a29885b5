#pragma once
#include <map>

#include "platform/kiv/Dir.h"
#include "platform/mpls/config/RouteConfig.h"
#include "platform/zok/WalkQueue.h"

namespace Mpls {

using Lumo::Ptr;

// Makes one configuration of the static routes of the command line and of the inputs in a directory. For each label and
// metric one input wins whole: the command line, then the others in the order of their names. When the winner changes,
// the merged route is edited in place and is never absent.
//
// The routes that are there at the start have been merged when start() returns. Those of an input that comes or goes
// later are merged in slices of the event loop.
class RouteConfigMergerSm final : public Kiv::StateMachine {
 public:
  RouteConfigMergerSm(Ptr<RouteConfig> merged, const Ptr<const Kiv::Dir>& dynamicInputs,
                      Ptr<const RouteConfigInput> cliInput, Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;
  void watchInput(const Ptr<const RouteConfigInput>& input);
  void handleDynamicInput(const std::string& name, const Ptr<const RouteConfigInput>& input);
  void merge(const RouteKeyAndMetric& rkm);
  Ptr<const Route> winner(const RouteKeyAndMetric& rkm) const;

  const Ptr<RouteConfig> merged_;
  const Ptr<const RouteConfigInput> cliInput_;
  std::map<std::string, Ptr<const RouteConfigInput>> dynamicInputs_;
  Zok::WalkQueue walks_;
};

}  // namespace Mpls
