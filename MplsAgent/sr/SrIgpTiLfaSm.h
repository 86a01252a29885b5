#pragma once
#include "MplsAgent/sr/SrInputs.h"
#include "MplsAgent/tilfa/RootSm.h"
#include "platform/kiv/Slot.h"

namespace MplsAgent {

// Runs TI-LFA for one IGP, from the moment that it has a context and the label sources of its prefix segments are on,
// until the context goes.
//
// What an earlier run has asked and said for an IGP that doesn't come up is withdrawn along with its other leftovers.
class SrIgpTiLfaSm final : public Kiv::StateMachine {
 public:
  SrIgpTiLfaSm(const SrIgpMplsSource& igp, const SrInputs& inputs);

 private:
  void handleInitialized() override;
  void updateTiLfaSms();
  TiLfa::PrefixFecs prefixFecs(Mpls::LFib::Source source) const;
  void withdrawLeftovers();

  const SrIgpMplsSource& igp_;
  const Kiv::Ptr<const SrContext> srContext_;
  const Kiv::Ptr<LfibGenSourceColl> lfibGenSourceColl_;
  const TiLfa::Surroundings surroundings_;
  Kiv::Slot<TiLfa::RootSm, Kiv::Replace::dropFirst, TiLfa::Surroundings, Kiv::Ptr<SrIgpContext>, TiLfa::PrefixFecs,
            TiLfa::PrefixFecs>
      tiLfaRootSm_;
  Zok::SweepTimer leftoverTask_;
};

// Makes the table of backup tunnels. An earlier run's routes and tunnels still lead into that run's backup tunnels
// until they are written again, so the numbers of those are left out.
Kiv::Ptr<TiLfa::DedupTunnelTable> makeDedupTiLfaTunnelTable(const SrInputs& inputs);

}  // namespace MplsAgent
