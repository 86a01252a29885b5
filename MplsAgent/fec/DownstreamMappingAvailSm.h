#pragma once
#include "MplsAgent/state/LfibGenSource.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Publishes, for each FEC, the label sources for which a next router has sent a label. What a source published that has
// gone off, or an earlier run, goes in slices of the event loop; the end leaves everything.
class DownstreamMappingAvailSm final : public Kiv::StateMachine {
 public:
  DownstreamMappingAvailSm(Ptr<const LfibGenSourceColl> lfibGenSourceColl,
                           Ptr<Mpls::DownstreamMappingSourceColl> dsMappingSourceColl,
                           Ptr<Zok::TaskScheduler> scheduler);

 private:
  void handleInitialized() override;
  void reviewEntries();
  void handleDsMappingAvail(Mpls::LFib::Source mappingSource, const Mpls::FwdEqvClass& fwdEqvClass);

  const Ptr<const LfibGenSourceColl> lfibGenSourceColl_;
  const Ptr<Mpls::DownstreamMappingSourceColl> dsMappingSourceColl_;
  Zok::WalkQueue entries_;
};

}  // namespace MplsAgent
