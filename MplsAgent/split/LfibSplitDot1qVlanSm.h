#pragma once
#include "MplsAgent/split/MbbHolds.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

struct Dot1qVlanKeyVlanIdLfibSplitTriad {
  Mpls::LfibDot1qTagToVlanKey dot1qVlanKey;
  uint16_t vlanId = 1;
  LfibSplitType lfibSplit = LfibSplitType::unknownLfib;
  KIV_FIELDS(MplsAgent::Dot1qVlanKeyVlanIdLfibSplitTriad, dot1qVlanKey, vlanId, lfibSplit)
};

// Does for the mappings of VLAN tags what LfibSplitWriterSm does for the other entries. A mapping may have thousands of
// tags, so it is copied tag by tag; in an output it comes with its first tag and goes with its last.
class LfibSplitDot1qVlanSm final : public Kiv::StateMachine {
 public:
  LfibSplitDot1qVlanSm(Ptr<const Mpls::LfibStatus> lfib, Ptr<const LfibDot1qVlanKeyLfibSplitInfoColl> splits,
                       Ptr<const LfibSplitCleanup> cleanup, Ptr<const Dot1qVlanHolds::Reverse> held,
                       Ptr<const LfibOutput> output, const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using Key = Mpls::LfibDot1qTagToVlanKey;

  void handleInitialized() override;
  void handleDot1qTagToVlanId(Key key, uint16_t tag);
  void handleDot1qVlanKeyMbb(Key key);
  void handleCleanDot1qVlan();
  // Queues a look at each tag that `lfib` has under the key.
  void addWork(const Mpls::LfibStatus& lfib, Key key, LfibSplitType split);
  void addWork(Key key, uint16_t tag, LfibSplitType split);
  void processDot1qVlanIdLfibSplit(Key key, uint16_t tag, LfibSplitType split);

  const Ptr<const Mpls::LfibStatus> lfib_;
  const Ptr<const LfibDot1qVlanKeyLfibSplitInfoColl> splits_;
  const Ptr<const LfibSplitCleanup> cleanup_;
  const Ptr<const Dot1qVlanHolds::Reverse> held_;
  const Ptr<const LfibOutput> output_;
  Zok::ReviewQueue<Dot1qVlanKeyVlanIdLfibSplitTriad> work_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
