#pragma once
#include <map>

#include "MplsAgent/state/SrContext.h"
#include "platform/host/Mounts.h"
#include "platform/kiv/Slot.h"
#include "platform/mpls/commonlib/CommonLibProducerSm.h"

namespace MplsAgent {

// Publishes the label bindings of one IGP's segment routing for other agents, at "mpls/labelBindingTables/<name>",
// while the IGP has a context. When the context goes, the bindings are withdrawn, and so are the IGP's tunnels: both
// are in shared memory, and would outlast the context.
//
// What an earlier run has left of an IGP that doesn't come up is withdrawn too, but only a minute after the start: the
// IGP may still be on its way, and until then other agents go on using what is published.
class SrPublishedTablesSm final : public Kiv::StateMachine {
 public:
  SrPublishedTablesSm(const SrIgpMplsSource& igp, Ptr<const SrContext> srContext, AgentBase::Mounts memtab,
                      Ptr<Zok::TaskScheduler> scheduler, Ptr<Zok::SweepGate> sweepGate);

 private:
  using Producer =
      Kiv::Slot<CommonLibMemtab::CommonLibProducerSm, Kiv::Replace::buildFirst, Ptr<const Mpls::LabelBindingTable>,
                Ptr<const Mpls::LabelBindingTableColl>, Ptr<CommonLibMemtab::LabelBindingTable>,
                Ptr<Zok::TaskScheduler>, Ptr<Zok::SweepGate>, Ptr<const Zok::Backlog>>;

  void handleInitialized() override;
  void handleSrIgpCtx();
  void withdrawTunnels(const Ptr<Tunnel::TunnelTable::IgpTunnelTable>& table);

  const SrIgpMplsSource& igp_;
  const Ptr<const SrContext> srContext_;
  const AgentBase::Mounts memtab_;
  const Ptr<Zok::TaskScheduler> scheduler_;
  const Ptr<Zok::SweepGate> sweepGate_;
  std::map<Zonet::AddressFamily, Producer> srLibProducerSm_;
  Zok::SweepTimer leftoverTask_;
  Zok::WalkQueue walks_;
};

}  // namespace MplsAgent
