#pragma once
#include "MplsAgent/state/RouterToNodeSegment.h"
#include "platform/kiv/StateMachine.h"
#include "platform/srstatus/PrefixSegments.h"

namespace MplsAgent::TiLfa {

// Files the node segments of one address family under the routers that originate them. It empties the map at its start
// and at its end, and leaves no empty entry in it.
class NodeSegmentReverseMapper final : public Kiv::StateMachine {
 public:
  NodeSegmentReverseMapper(Zonet::AddressFamily af, Ptr<const Memtab::SegmentRouting::Status> srStatus,
                           Ptr<RouterToNodeSegmentMapPerAlgo> routerToNodeSegmentMapPerAlgo);

 private:
  using PrefixAlgoKey = Mpls::SegmentRouting::PrefixAlgoKey;

  void handleInitialized() override;
  void handleDelete() override { doCleanup(); }
  void doCleanup();
  void doUpdateRouterToNodeSegmentMap(const PrefixAlgoKey& key);
  void withdraw(const PrefixAlgoKey& key, const Mpls::RouterId& originator);

  const Zonet::AddressFamily af_;
  const Memtab::SegmentRouting::PrefixSegments segments_;
  const Ptr<RouterToNodeSegmentMapPerAlgo> output_;
  Kiv::Map<PrefixAlgoKey, Mpls::RouterId> prefixToOriginatorCache_;
};

}  // namespace MplsAgent::TiLfa
