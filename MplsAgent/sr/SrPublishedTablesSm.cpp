/*
 * Brings what is published for one IGP into line with whether that IGP has a context. The notice
 * of srIgpCtx, the start and the leftover timer all lead to handleSrIgpCtx(), which looks the
 * context up anew. With a context, it feeds the producers from the context's tables; without one,
 * it leaves them no source and has walks_ go through the tunnel tables.
 */
#include "MplsAgent/sr/SrPublishedTablesSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SegmentRoutingSm");

using Tunnel::TunnelTable::IgpTunnelTable;

SrPublishedTablesSm::SrPublishedTablesSm(const SrIgpMplsSource& igp, Ptr<const SrContext> srContext,
                                         AgentBase::Mounts memtab, Ptr<Zok::TaskScheduler> scheduler,
                                         Ptr<Zok::SweepGate> sweepGate)
    : igp_(igp),
      srContext_(std::move(srContext)),
      memtab_(std::move(memtab)),
      scheduler_(std::move(scheduler)),
      sweepGate_(std::move(sweepGate)),
      leftoverTask_(this, scheduler_, sweepGate_, "SrLeftoverTask", [this] { handleSrIgpCtx(); }),
      walks_(this, scheduler_, "SrPublishedTablesSm") {
  watch<SrContext::srIgpCtxAttr>(srContext_, [this](const std::string& igpName) {
    if (igpName == igp_.igpName) handleSrIgpCtx();
  });
}

void SrPublishedTablesSm::handleInitialized() {
  if (srContext_->srIgpCtxHas(std::string(igp_.igpName)))
    handleSrIgpCtx();
  else
    leftoverTask_.start(Zok::kSweepDelay);
}

// Without a context, CommonLibProducerSm gets no tables, and withdraws the bindings that it finds published.
void SrPublishedTablesSm::handleSrIgpCtx() {
  const std::string igpName(igp_.igpName);
  TRACE_HANDLER(igpName);
  // Either a context has come or the withdrawal happens now, so the timer has nothing left to do.
  leftoverTask_.stop();
  // A withdrawal that is still under way must not go on to delete the tunnels of a context that
  // has come back.
  walks_.clear();
  const auto ctx = srContext_->srIgpCtx(igpName);
  for (const Zonet::AddressFamily af : kSrFamilies) {
    const std::string name(igp_.commonLibTableName(af));
    if (name.empty()) continue;
    srLibProducerSm_[af].ensure(
        ctx ? ctx->llbt(af) : nullptr, ctx ? ctx->plbt(af) : nullptr, memtab_.write("mpls/labelBindingTables/" + name),
        scheduler_, ctx ? sweepGate_ : nullptr, ctx ? Ptr<const Zok::Backlog>(ctx->labelBindingBacklog()) : nullptr);
  }
  if (ctx) return;
  withdrawTunnels(Ptr<Tunnel::TunnelTable::SrTunnelTableBase>(memtab_.tunnels(igp_.tunnelTableId)));
  if (igp_.flexAlgoTunnelTableId != SrIgpMplsSource::TunnelTableId::none)
    withdrawTunnels(Ptr<Tunnel::TunnelTable::FlexAlgoTunnelTable>(memtab_.tunnels(igp_.flexAlgoTunnelTableId)));
}

void SrPublishedTablesSm::withdrawTunnels(const Ptr<IgpTunnelTable>& table) {
  // The lambda holds a pointer of its own, since the walk may go on after this function has
  // returned.
  walks_.add(table->entry(), [table](const auto& entry) { table->entryDel(entry.key()); });
}

}  // namespace MplsAgent
