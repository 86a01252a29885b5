#pragma once
#include "MplsAgent/state/LfibGenSource.h"
#include "MplsAgent/tilfa/RootSm.h"
#include "platform/kiv/Slot.h"
#include "platform/zok/SweepTimer.h"

namespace MplsAgent {

// Runs TI-LFA for one IGP while the IGP has a context and the label sources of its prefix segments are on.
//
// If the IGP doesn't come up within a minute after the start, the CSPF requests and the protected segments that an
// earlier run has left of it are withdrawn.
class SrIgpTiLfaSm final : public Kiv::StateMachine {
 public:
  SrIgpTiLfaSm(const SrIgpMplsSource& igp, Ptr<const SrContext> srContext, Ptr<LfibGenSourceColl> lfibGenSourceColl,
               TiLfa::Surroundings surroundings, Ptr<Zok::SweepGate> sweepGate);

 private:
  void handleInitialized() override;
  void handleInputs();
  bool isWanted() const;
  void updateTiLfaSms();
  TiLfa::PrefixFecs prefixFecs(Mpls::LFib::Source source) const;
  void withdrawLeftovers();

  const SrIgpMplsSource& igp_;
  const Ptr<const SrContext> srContext_;
  const Ptr<LfibGenSourceColl> lfibGenSourceColl_;
  const TiLfa::Surroundings surroundings_;
  Kiv::Slot<TiLfa::RootSm, Kiv::Replace::dropFirst, TiLfa::Surroundings, Ptr<SrIgpContext>, TiLfa::PrefixFecs,
            TiLfa::PrefixFecs>
      tiLfaRootSm_;
  Zok::SweepTimer leftoverTask_;
  Zok::WorkTask updateTask_;
};

}  // namespace MplsAgent
