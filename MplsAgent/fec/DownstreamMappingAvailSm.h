#pragma once
#include "MplsAgent/state/LfibGenSource.h"
#include "platform/kiv/StateMachine.h"
#include "platform/mpls/status/ApiStatus.h"

namespace MplsAgent {
using Lumo::Ptr;

// Publishes, for each FEC, the label sources for which a next router has sent a label. What an earlier run published
// and no longer holds goes at the start; the end leaves everything.
class DownstreamMappingAvailSm final : public Kiv::StateMachine {
 public:
  DownstreamMappingAvailSm(Ptr<const LfibGenSourceColl> lfibGenSourceColl,
                           Ptr<Mpls::DownstreamMappingSourceColl> dsMappingSourceColl);

 private:
  void handleInitialized() override;
  void handleDsMappingAvail(Mpls::LFib::Source mappingSource, const Mpls::FwdEqvClass& fwdEqvClass);

  const Ptr<const LfibGenSourceColl> lfibGenSourceColl_;
  const Ptr<Mpls::DownstreamMappingSourceColl> dsMappingSourceColl_;
};

}  // namespace MplsAgent
