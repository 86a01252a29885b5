/*
 * Builds and removes everything that one IGP needs for segment routing: its context with the label
 * tables and the machines that fill them. Changes of configuration, router id or agent model all
 * lead to computeProtocolStatus, which compares what is wanted with what exists. A context is
 * wanted while MPLS routing is on and the IGP has a router id. The machines for default-pop proxy
 * segments form a second group, which comes and goes with its own setting while the context stays.
 */
#include "MplsAgent/sr/SrIgpSm.h"

#include "MplsAgent/sr/SrAdjacencyLfibGenSm.h"
#include "MplsAgent/sr/SrFibViaRequestSm.h"
#include "MplsAgent/sr/SrLocalLabelBindingTableSm.h"
#include "MplsAgent/sr/SrPeerLabelBindingTableSm.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SegmentRoutingSm");

using enum Zonet::AddressFamily;
using LocalTables = SrLocalLabelBindingTableSm::Tables;
using PeerTables = SrPeerLabelBindingTableSm::Tables;

SrIgpSm::SrIgpSm(const SrIgpMplsSource& igp, Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus, SrInputs inputs)
    : igp_(igp),
      igpName_(igp.igpName),
      srCorestoreStatus_(std::move(srCorestoreStatus)),
      inputs_(std::move(inputs)),
      srMemtabStatus_(inputs_.memtab.read("segmentrouting/" + igpName_ + "/default")),
      srProtectedSegment_(inputs_.memtab.write(igp.protectedSegmentPath())) {
  watch<Mpls::SegmentRouting::Status::igpRtrIdAttr>(srCorestoreStatus_, [this] { computeProtocolStatus(); });
  watch<Mpls::Config::mplsRoutingAttr>(inputs_.mplsConfig, [this] { computeProtocolStatus(); });
  watch<Mpls::Config::srProxySegDefaultPopAttr>(inputs_.mplsConfig, [this] { computeProtocolStatus(); });
  watch<L3::ProtocolAgentModelStatus::modelAttr>(inputs_.protocolAgentModelStatus,
                                                 [this] { handleProtocolAgentModel(); });
}

void SrIgpSm::handleInitialized() {
  TRACE_HANDLER();
  computeProtocolStatus();
}

void SrIgpSm::handleDelete() {
  TRACE_HANDLER();
  cleanupSrCtx();
}

void SrIgpSm::handleProtocolAgentModel() {
  TRACE_HANDLER();
  // Kept as a flag, because the reaction may run later than this call. It forces a rebuild even if
  // a context is still wanted.
  modelChanged_ = true;
  computeProtocolStatus();
}

// Entering or removing the context wakes other machines, which may change the configuration and so call this again.
// rerun_ then repeats the whole reaction after the present one.
void SrIgpSm::computeProtocolStatus() {
  TRACE_HANDLER();
  rerun_([this] { handleProtocolStatus(); });
}

// Reads the inputs anew for each step, since the step before may have changed them.
void SrIgpSm::handleProtocolStatus() {
  TRACE_HANDLER();
  const auto wanted = [this] { return inputs_.mplsConfig->mplsRouting() && srCorestoreStatus_->igpRtrId(); };
  // The exchange stands first so that the flag is cleared even when no context is wanted;
  // otherwise it would later cause a needless rebuild.
  if (std::exchange(modelChanged_, false) || !wanted()) cleanupSrCtx();
  if (!wanted()) return;
  // After a model change the context is gone at this point, so a new one is built in the same
  // pass.
  if (!srIgpCtx_) setupSrCtx();
  if (inputs_.mplsConfig->srProxySegDefaultPop())
    setupSrProxySegDefaultPopCtx();
  else
    cleanupSrProxySegDefaultPopCtx();
  // Entered last, so that those who find the context there see it with its tables set and its
  // machines running.
  inputs_.srContext->srIgpCtxIs(igpName_, srIgpCtx_);
}

void SrIgpSm::setupSrCtx() {
  TRACE_HANDLER();
  // Set before the helpers run, since setupLbt and setupTunnelTables write through the member.
  srIgpCtx_ = Lumo::make<SrIgpContext>(igp_, srCorestoreStatus_);
  SrIgpContext& ctx = *srIgpCtx_;
  ctx.srMemtabStatusIs(srMemtabStatus_);
  ctx.srProtectedSegmentIs(srProtectedSegment_);
  ctx.adjacenciesIs(inputs_.adjacencies);
  for (const Zonet::AddressFamily af : kSrFamilies) {
    setupLbt(af);
    ctx.adjLfibIs(af, Lumo::make<Mpls::LfibStatus>());
  }
  setupTunnelTables();

  // The machines for local and peer labels share this backlog's scheduler, while the adjacency
  // machine works directly on the general one.
  ctx.labelBindingBacklogIs(Lumo::make<Zok::Backlog>(inputs_.scheduler));
  const auto scheduler = ctx.labelBindingBacklog()->scheduler();
  machines_.run<SrLocalLabelBindingTableSm>(srCorestoreStatus_, srMemtabStatus_,
                                            LocalTables{ctx.llbt(ipv4), ctx.llbt(ipv6)}, scheduler);
  machines_.run<SrPeerLabelBindingTableSm>(srCorestoreStatus_, srMemtabStatus_,
                                           PeerTables{ctx.plbt(ipv4), ctx.plbt(ipv6)}, ctx.plbtRequests(), scheduler);
  machines_.run<SrFibViaRequestSm>(srCorestoreStatus_, ctx.plbtRequests());
  // Comes after all the tables, since its constructor requires a complete context and it writes
  // its routes within its start.
  machines_.run<SrAdjacencyLfibGenSm>(inputs_.scheduler, srIgpCtx_, inputs_.routingHwStatus, inputs_.srContext);
}

void SrIgpSm::setupLbt(Zonet::AddressFamily af) {
  TRACE_HANDLER("AF {}", af);
  // A family without a table name gets no binding tables, though setupSrCtx still gives it an
  // adjacency LFIB.
  if (igp_.commonLibTableName(af).empty()) return;
  srIgpCtx_->llbtIs(af, Lumo::make<Mpls::LabelBindingTable>());
  srIgpCtx_->plbtIs(af, Lumo::make<Mpls::LabelBindingTableColl>());
}

void SrIgpSm::setupTunnelTables() {
  srIgpCtx_->srTunnelTableIs(inputs_.memtab.tunnels(igp_.tunnelTableId));
  srIgpCtx_->srTunnelIdxAllocIs(Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
  // Without a tunnel table for flexible algorithms, its index allocator is left out too.
  if (igp_.flexAlgoTunnelTableId == SrIgpMplsSource::TunnelTableId::none) return;
  srIgpCtx_->flexAlgoTunnelTableIs(inputs_.memtab.tunnels(igp_.flexAlgoTunnelTableId));
  srIgpCtx_->flexAlgoTunnelIdxAllocIs(Lumo::make<MplsHelper::SrTunnelIdxAllocator>());
}

// This SrIgpSm may end after its successor has entered a context of its own, because a reaction still held it. So it
// removes only its own context.
void SrIgpSm::cleanupSrCtx() {
  // Repeated calls do nothing, so handleDelete may follow a cleanup that has already happened.
  if (!srIgpCtx_) return;
  TRACE_HANDLER();
  if (inputs_.srContext->srIgpCtx(igpName_) == srIgpCtx_) inputs_.srContext->srIgpCtxDel(igpName_);
  // The context is withdrawn first, then the machines end in the reverse order of their start, and
  // the pointer is dropped last. The proxy machines use the requests of the context that the main
  // group also works with.
  proxyMachines_.end();
  machines_.end();
  srIgpCtx_ = nullptr;
}

// The proxy segments of both address families share `local` and `peers`.
void SrIgpSm::setupSrProxySegDefaultPopCtx() {
  SrIgpContext& ctx = *srIgpCtx_;
  // Each pass of handleProtocolStatus comes here while the setting is on. The flag keeps it from
  // starting a second set of machines.
  if (ctx.srProxySegDefaultPopEnabled()) return;
  TRACE_HANDLER();
  const auto local = Lumo::make<Mpls::LabelBindingTable>();
  const auto peers = Lumo::make<Mpls::LabelBindingTableColl>();
  ctx.llbtProxySegDefaultPopIs(local);
  ctx.plbtProxySegDefaultPopIs(peers);
  // Proxy segments have a backlog of their own, which can be dropped with them while the main one
  // goes on.
  ctx.proxySegBacklogIs(Lumo::make<Zok::Backlog>(inputs_.scheduler));
  const auto scheduler = ctx.proxySegBacklog()->scheduler();
  proxyMachines_.run<SrLocalLabelBindingTableProxySegmentOnlySm>(srCorestoreStatus_, srMemtabStatus_,
                                                                 LocalTables{local, local}, scheduler);
  proxyMachines_.run<SrPeerLabelBindingTableProxySegmentDefaultPopSm>(
      srCorestoreStatus_, srMemtabStatus_, PeerTables{peers, peers}, ctx.plbtRequests(), scheduler);
  // Set once the tables and machines are in place. The cleanup clears it first, so the flag is not
  // on while the tables are missing.
  ctx.srProxySegDefaultPopEnabledIs(true);
}

void SrIgpSm::cleanupSrProxySegDefaultPopCtx() {
  SrIgpContext& ctx = *srIgpCtx_;
  if (!ctx.srProxySegDefaultPopEnabled()) return;
  TRACE_HANDLER();
  ctx.srProxySegDefaultPopEnabledIs(false);
  // The machines end before the tables and the backlog they were given are taken out of the
  // context.
  proxyMachines_.end();
  ctx.llbtProxySegDefaultPopIs(nullptr);
  ctx.plbtProxySegDefaultPopIs(nullptr);
  ctx.proxySegBacklogIs(nullptr);
}

}  // namespace MplsAgent
