#pragma once
#include <vector>

#include "MplsAgent/split/MbbHolds.h"
#include "MplsAgent/split/ViaKeyDot1qVlanKeySm.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

// Carries make-before-break one step down: an entry is held while a held one leads to it in the decapsulation or the
// transit output. It is the outputs' copies that count, for it is by these that the hardware forwards.
template <class Step>
class LfibSplitMbbSm final : public Kiv::StateMachine {
 public:
  using Parents = typename Step::Parents;
  using Holds = typename Step::Holds;

  LfibSplitMbbSm(Ptr<const Parents> heldParents, Ptr<const LfibOutput> output, Ptr<Holds> holds);

 private:
  using Parent = typename Parents::Key;

  void handleInitialized() override;
  void processParent(const Parent& parent);

  static Trace::Module traceModule;
  const Ptr<const Parents> heldParents_;
  const Ptr<const LfibOutput> output_;
  const Ptr<Holds> holds_;
};

// The steps: in which tables of an LFIB the parents lie, and what one of them leads to there.

struct RouteToViaSet {
  static constexpr char name[] = "ViaSetKeyRouteKeyMbbSm";
  using Parents = RouteSplits;
  using Holds = ViaSetHolds;
  static void tables(auto f) { f.template operator()<Mpls::LfibStatus::lfibRouteAttr>(); }
  static void addChildren(const Mpls::LfibStatus& lfib, const Mpls::RouteKey& route,
                          std::vector<Mpls::LfibViaSetKey>& to);
};

struct ViaSetToVia {
  static constexpr char name[] = "ViaKeyViaSetKeyMbbSm";
  using Parents = ViaSetHolds::Reverse;
  using Holds = ViaHolds;
  static void tables(auto f) { f.template operator()<Mpls::LfibStatus::viaSetAttr>(); }
  static void addChildren(const Mpls::LfibStatus& lfib, const Mpls::LfibViaSetKey& viaSet,
                          std::vector<Mpls::LfibViaKey>& to);
};

struct ViaToDot1qVlan {
  static constexpr char name[] = "Dot1qVlanKeyViaKeyMbbSm";
  using Parents = ViaHolds::Reverse;
  using Holds = Dot1qVlanHolds;
  static void tables(auto f) { vlanAwareViaTables(f); }
  static void addChildren(const Mpls::LfibStatus& lfib, const Mpls::LfibViaKey& via,
                          std::vector<Mpls::LfibDot1qTagToVlanKey>& to);
};

using ViaSetKeyRouteKeyMbbSm = LfibSplitMbbSm<RouteToViaSet>;
using ViaKeyViaSetKeyMbbSm = LfibSplitMbbSm<ViaSetToVia>;
using Dot1qVlanKeyViaKeyMbbSm = LfibSplitMbbSm<ViaToDot1qVlan>;

}  // namespace MplsAgent
