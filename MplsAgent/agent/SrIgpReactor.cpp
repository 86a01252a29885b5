/*
 * Connects the segment-routing IGPs with the agent's label code. igpProtocolTables() collects, for
 * each label protocol of an IGP, the tables that belong to it. SrIgpReactor follows the IGPs'
 * contexts, puts their adjacency LFIBs into lfibMemtabInput_ or takes them out, and calls
 * handleProtocolStatus_ when those tables may be different ones.
 */
#include "MplsAgent/agent/SrIgpReactor.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("Mpls");

using Mpls::LFib::Source;

std::map<LabelProtocol, ProtocolTables> igpProtocolTables(const SrContext& srContext) {
  std::map<LabelProtocol, ProtocolTables> igps;
  for (const auto& [igpName, ctx] : srContext.srIgpCtx()) {
    TRACE_DECISION("Set up LIB SM for {}", igpName);
    const SrIgpMplsSource& igp = ctx->mplsSource();
    const auto& nhIpTable = ctx->srCorestoreStatus()->nhIpTable();
    for (const Zonet::AddressFamily af : kSrFamilies) {
      // An IGP without a prefix source for this family gets no entry, so callers must not count on
      // both families.
      if (igp.pfx(af) == Source::none) continue;
      igps[lfibGenTraits(igp.pfx(af)).local] = {.bindings = {ctx->llbt(af), ctx->plbt(af), nhIpTable},
                                                .bindingBacklog = ctx->labelBindingBacklog(),
                                                .srStatus = ctx->srMemtabStatus(),
                                                .srTunnelTable = ctx->srTunnelTable(),
                                                .srTunnelIdxAlloc = ctx->srTunnelIdxAlloc(),
                                                .flexAlgoTunnelTable = ctx->flexAlgoTunnelTable(),
                                                .flexAlgoTunnelIdxAlloc = ctx->flexAlgoTunnelIdxAlloc(),
                                                .pqStatus = ctx->pqStatus(af),
                                                .dedupTiLfaTunnelTable = srContext.dedupTiLfaTunnelTable()};
    }
    // This protocol has bindings, a backlog and a status only; the tunnel fields keep their
    // defaults.
    if (ctx->srProxySegDefaultPopEnabled())
      igps[lfibGenTraits(igp.srProxySegDefaultPop).local] = {
          .bindings = {ctx->llbtProxySegDefaultPop(), ctx->plbtProxySegDefaultPop(), nhIpTable},
          .bindingBacklog = ctx->proxySegBacklog(),
          .srStatus = ctx->srMemtabStatus()};
  }
  return igps;
}

void SrIgpReactor::handleInitialized() {
  // ctx is null when an IGP's context has gone. handleSrEnabled() has to run then too, as it
  // withdraws the adjacency LFIBs.
  followEach<SrContext::srIgpCtxAttr>(srContext_, [this](const std::string& igpName, const auto& ctx, const auto&) {
    if (ctx) {
      watch<SrIgpContext::srProxySegDefaultPopEnabledAttr>(ctx, [this, igpName] { handleSrEnabled(igpName); });
      // The collected tables hold the nhIpTable of the moment, so a new one means that they must
      // be collected again.
      watch<Mpls::SegmentRouting::Status::nhIpTableAttr>(ctx->srCorestoreStatus(), [this] { handleProtocolStatus_(); });
    }
    handleSrEnabled(igpName);
  });
}

void SrIgpReactor::handleSrEnabled(const std::string& igpName) {
  TRACE_HANDLER(igpName);
  const SrIgpMplsSource* igp = srIgpMplsSource(igpName);
  if (!igp) Lumo::fatal("srContext()->mplsSourceHas( igpName )");
  for (const Zonet::AddressFamily af : kSrFamilies) handleSrIgpAdjacencyLfib(igpName, af, igp->adj(af));
  handleProtocolStatus_();
}

void SrIgpReactor::handleSrIgpAdjacencyLfib(const std::string& igpName, Zonet::AddressFamily af, Source source) {
  TRACE_HANDLER("igpName: {} af: {} source: {}", igpName, af, source);
  // Without an adjacency source there is no key under which an LFIB could be set or removed.
  if (source == Source::none) return;
  const auto ctx = srContext_->srIgpCtx(igpName);
  if (const auto lfib = ctx ? ctx->adjLfib(af) : nullptr)
    lfibMemtabInput_->lfibIs(source, lfib);
  else
    lfibMemtabInput_->lfibDel(source);
}

}  // namespace MplsAgent
