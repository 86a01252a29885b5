#pragma once
#include "MplsAgent/state/LfibGenSource.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Publishes, for each FEC, the label sources for which a next LSR of the FEC has sent a label. Entries of an earlier
// run, and of a source that has been switched off, are removed in slices of the event loop. When the machine ends, all
// entries stay.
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
