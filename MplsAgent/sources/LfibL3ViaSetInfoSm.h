#pragma once
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/mpls/viaset/L3ViaSetInfo.h"
#include "platform/zok/FanOut.h"
#include "platform/zok/ReviewQueue.h"

namespace MplsAgent {

// Finds the next hops of a label source whose labels lead to BGP peers: writes into each FecConfig the vias of its
// prefix's via set, and whether that set or its backup looks packets up.
//
// A prefix without an entry in PrefixViaSetIndexInfo has no next hops. While its via set or the backup of that is
// missing, BGP is in the midst of a change, and the FecConfig stays as it is. FecConfigs are written in turns of the
// machine's own, never inside a notice.
//
// Several sources read the same tables, and those that stitch have few of the prefixes. So only prefixes that have a
// FecConfig are queued or remembered.
class LfibL3ViaSetInfoSm final : public Kiv::StateMachine {
 public:
  LfibL3ViaSetInfoSm(Ptr<const Mpls::PrefixViaSetIndexInfo> prefixViaSetIndexInfo,
                     Ptr<const Mpls::L3ViaSetInfo> l3ViaSetInfo, Ptr<FecConfigMap> fecConfigMap,
                     const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using Index = Mpls::ViaSetIndex;
  using Prefix = Zonet::IpGenPrefix;
  using ViaSet = Mpls::L3ViaSetInfoEntry;

  void handleInitialized() override;
  void handlePrefixViaSetIndexInfo(const Prefix& prefix, const Mpls::PrefixViaSetIndexEntry* before);
  void handleViaSetIndexAsPrimary(Index index, const ViaSet* before);
  void handleViaSetIndexAsBackup(Index index);
  void processPrefix(const Prefix& prefix);
  const Mpls::PrefixViaSetIndexEntry* entryOf(const Prefix& prefix) const;
  const ViaSet* viaSet(Index index) const;

  const Ptr<const Mpls::PrefixViaSetIndexInfo> prefixViaSetIndexInfo_;
  const Ptr<const Mpls::L3ViaSetInfo> l3ViaSetInfo_;
  const Ptr<FecConfigMap> fecConfigMap_;
  // Which via set each prefix had when it was last processed, and which backup that via set had. When one of the two
  // changes, the prefix is processed again.
  const Ptr<Kiv::Relation<Index, Prefix>> viaSetIndexToPrefix_ = Lumo::make<Kiv::Relation<Index, Prefix>>("");
  const Ptr<Kiv::Relation<Index, Index>> backupToViaSetIndex_ = Lumo::make<Kiv::Relation<Index, Index>>("");
  Zok::ReviewQueue<Prefix> prefixWorkQueue_;
  Zok::FanOut<Index, Prefix> changedViaSets_;
  Zok::FanOut<Index, Index> changedBackups_;
  Zok::WalkQueue start_;
};

}  // namespace MplsAgent
