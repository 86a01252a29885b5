#pragma once
#include <array>
#include <bitset>

#include "MplsAgent/state/LfibMemtabInput.h"
#include "platform/kiv/Relation.h"
#include "platform/mpls/config/Config.h"
#include "platform/zok/WalkQueue.h"

// From the LFIBs of all label sources to the merged one.
//
// Several sources may have a route for the same label. The merged LFIB has the route of the lowest-numbered one. That
// is found again from the LFIBs as they stand, each time one of them changes at that label.
//
// The keys of vias and via sets name their source, so those of all sources are in the merged LFIB side by side, whoever
// wins the labels. They are copied as they are, but for vias that take a label off: what then becomes of the packet's
// TTL and DSCP is configured for the whole device.
//
// The keys of dot1q entries name no source, and nobody arbitrates: of two sources with one key, the last change holds.
//
// A single change is merged in its own notice. A source that comes or goes brings up to a million entries, so these are
// walked in slices of the event loop, and so are the vias when that configuration changes.

namespace MplsAgent {

class LfibMemtabMergeSm final : public Kiv::StateMachine {
 public:
  // Writes `lfib`, and nobody else does.
  LfibMemtabMergeSm(const Ptr<const LfibMemtabInput>& lfibInput, Ptr<Mpls::LfibStatus> lfib,
                    Ptr<const Mpls::Config> mplsConfig, const Ptr<Zok::TaskScheduler>& scheduler);

 private:
  using Source = Mpls::LFib::Source;
  using Dot1qKeys = Kiv::Relation<Source, Mpls::LfibDot1qTagToVlanKey>;

  void handleInitialized() override {}
  void handleLfibSource(Source source, const Ptr<const Mpls::LfibStatus>& now);
  void handleLabelPhpMode();
  void handleLfibRoute(Source source, const Mpls::RouteKey& key);
  bool copyWay(Source source, const Mpls::LfibViaSetKey& key);
  void handleLfibViaSet(Source source, const Mpls::LfibViaSetKey& key);
  void handleLfibVia(Source source, const Mpls::LfibViaKey& key);

  void handleDot1qTagToVlanColl(Source source, const Mpls::LfibDot1qTagToVlanKey& key);
  void handleDot1qTagToVlanId(Source source, const Mpls::LfibDot1qTagToVlanKey& key, uint16_t tag);

  void withdraw(Source source);
  void walkOverWithdrawn();
  Source activeSource(const Mpls::RouteKey& key) const;
  const Mpls::LfibStatus* input(Source source) const { return inputs_[static_cast<size_t>(source)].get(); }
  static bool isOwn(Source source, Source named);
  void applyPhpMode(Mpls::LfibMplsVia& via) const;

  const Ptr<Mpls::LfibStatus> lfib_;
  const Ptr<const Mpls::Config> mplsConfig_;
  std::array<Ptr<const Mpls::LfibStatus>, Mpls::LFib::kSourceCount> inputs_;  // by source
  std::array<uint32_t, Mpls::LFib::kSourceCount> changes_{};                  // how often each source has come or gone
  // Sources that have gone: those that the next walks of withdrawals_ look for, and those that the present ones do.
  std::bitset<Mpls::LFib::kSourceCount> withdrawn_, sought_;
  // Labels without a merged route, because the route of the lowest-numbered source that has one names another source.
  // The value is the lowest-numbered source.
  Kiv::Map<Mpls::RouteKey, Source> mismatched_;
  const Ptr<Dot1qKeys> dot1qKeys_ = Lumo::make<Dot1qKeys>("dot1qKeys");  // of the entries copied from each source
  Zok::WalkQueue walks_, withdrawals_;
};

}  // namespace MplsAgent
