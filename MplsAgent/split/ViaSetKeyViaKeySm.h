#pragma once
#include "MplsAgent/state/LfibSplit.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent {

// Keeps the vias, backups included, of each via set of an LFIB.
class ViaSetKeyViaKeySm final : public Kiv::StateMachine {
 public:
  ViaSetKeyViaKeySm(Ptr<const Mpls::LfibStatus> lfib, Ptr<LfibViaSetKeyViaKeyInfoColl> output);

 private:
  void handleInitialized() override;
  void handleViaSet(const Mpls::LfibViaSetKey& key);
  void processViaSetKeyViaKey(const Mpls::LfibViaSetKey& viaSetKey, const Mpls::LfibViaKey& viaKey);

  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<LfibViaSetKeyViaKeyInfoColl> output_;
};

}  // namespace MplsAgent
