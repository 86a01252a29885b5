#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// Mirrors the entries that the operator adds for debugging into the LFIB of a label source, which is empty at first.
//
// A label's entries of several kinds share its route and via set: the one that changed last decides, and when one
// goes, the route goes.
class LfibDebugSyncSm final : public Kiv::StateMachine {
 public:
  LfibDebugSyncSm(Mpls::LFib::Source source, Ptr<const Mpls::LfibCorestoreStatus> lfibIn,
                  Ptr<Mpls::LfibStatus> lfibOut);

 private:
  void handleInitialized() override;
  template <class In, class Out>
  void handleVia(Mpls::LfibViaType viaType, Zonet::MplsLabel label);

  const Mpls::LFib::Source source_;
  const Ptr<const Mpls::LfibCorestoreStatus> lfibIn_;
  const Ptr<Mpls::LfibStatus> lfibOut_;
};

}  // namespace MplsAgent
