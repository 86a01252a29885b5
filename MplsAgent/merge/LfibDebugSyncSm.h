#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// Copies the label entries that the operator adds for debugging into the LFIB of a label source, which must be empty at
// first.
//
// A label may have entries in several tables of the input, one for each kind of via, but has only one route and via
// set. These lead to the via of the entry that changed last. When any entry of the label goes, its route and via set
// go, even if other entries remain.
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
