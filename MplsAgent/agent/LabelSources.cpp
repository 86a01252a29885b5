#include "MplsAgent/agent/LabelSources.h"

#include <optional>

#include "MplsAgent/fec/EntropyLabelSm.h"
#include "MplsAgent/fec/FecConfigSm.h"
#include "MplsAgent/fec/FecForwardingInfoSm.h"
#include "MplsAgent/lfibgen/LfibGenSm.h"
#include "MplsAgent/sources/LdpLfibGenConfigSm.h"
#include "MplsAgent/sources/LdpLfibNexthopSmManager.h"
#include "MplsAgent/sources/LdpMplsLibSmManager.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("Mpls");

using Source = Mpls::LFib::Source;

// A source whose LFIB is made from label bindings: the protocol, by its own source, that gives out the incoming labels,
// and the one whose peers give the outgoing ones.
struct Bindings {
  Source local, peer;
};
std::optional<Bindings> bindingsOf(Source source) {
  switch (source) {
    case Source::ldp:
    case Source::bgpLu:
    case Source::bgpLinkState:
      return {{source, source}};
    case Source::bgpLuToLdp:
      return {{Source::bgpLu, Source::ldp}};
    case Source::ldpToBgpLu:
      return {{Source::ldp, Source::bgpLu}};
    default:
      return {};
  }
}

// The others have no LFIB of their own, or one for each routing protocol that hands out adjacency segments.
bool hasInstance(Source source) {
  switch (source) {
    case Source::isisSrV4Adjacency:
    case Source::isisSrV6Adjacency:
    case Source::ospfSrV4Adjacency:
    case Source::srTePolicy:
    case Source::srP2mp:
    case Source::unused33:
      return false;
    default:
      return true;
  }
}

}  // namespace

bool lfibSourceEnabled(Source source, const ProtocolStatus& protocols) {
  switch (source) {
    case Source::ribInjection:
    case Source::staticMpls:
    case Source::staticMulticast:
    case Source::vrfLabel:
    case Source::unused5:
    case Source::bgpL2Evpn:
    case Source::bgpL3Vpn:
    case Source::rsvp:
    case Source::rsvpAlternate:
    case Source::pseudowire:
    case Source::mldp:
    case Source::debug:
      return true;
    case Source::ldp:
    case Source::bgpLuToLdp:
    case Source::ldpToBgpLu:
      return protocols.mplsEnabled && protocols.ldpEnabled;
    case Source::bgpLu:
      return protocols.mplsEnabled;
    case Source::bgpLinkState:
      return protocols.mplsEnabled && protocols.bgpEnabled && toggleBgpLsProducerBgpEpeEnabled();
    case Source::srTePolicy:
    case Source::srP2mp:
      return protocols.mplsEnabled && protocols.srTeEnabled;
    default:
      return false;
  }
}

LabelSources::LabelSources(Kiv::Ptr<const RootContext> context, Kiv::Ptr<MplsGrState> grState)
    : ctx_(std::move(context)),
      grState_(std::move(grState)),
      lfibsOfOtherAgents_{{Source::ribInjection, ctx_->gribiLfib},    {Source::bgpL2Evpn, ctx_->bgpL2EvpnLfib},
                          {Source::bgpL3Vpn, ctx_->bgpL3VpnLfib},     {Source::rsvp, ctx_->rsvpLfib},
                          {Source::rsvpAlternate, ctx_->rsvpAltLfib}, {Source::mldp, ctx_->mldpLfib},
                          {Source::pseudowire, ctx_->pwLfibInput}},
      lfibNumbers_{ctx_->decapLfib, ctx_->transitLfib, ctx_->pseudowireLfib, ctx_->evpnEthernetSegmentFilterLfib} {}

// A source that leads from one protocol to another has a higher number than theirs, and finds their bundles in place.
void LabelSources::lfibGenSourceSetup(const ProtocolStatus& protocols) {
  TRACE_HANDLER();
  for (unsigned number = 1; number <= static_cast<unsigned>(Source::debug); ++number) {
    const Source source = Mpls::LFib::SourceInstance(number);
    if (!hasInstance(source)) continue;
    if (lfibSourceEnabled(source, protocols)) {
      TRACE_DECISION("create lfibColl entry: {}", source);
      if (!ctx_->status->lfibCollHas(source)) switchOn(source);
    } else {
      TRACE_DECISION("remove lfibColl entry: {}", source);
      switchOff(source);
    }
  }
  handleSrTePolicyLfib(protocols);
}

void LabelSources::switchOn(Source source) {
  const auto instance = ctx_->status->lfibCollIs(source);
  lfibNumbers_.handleLfibBegin(source, instance->memtabLfib());
  const auto other = lfibsOfOtherAgents_.find(source);
  ctx_->status->lfibMemtabInput()->lfibIs(source,
                                          other == lfibsOfOtherAgents_.end() ? instance->memtabLfib() : other->second);
  if (source == Source::bgpL3Vpn) grState_->lfibProducerGrCollIs(source);
  if (bindingsOf(source)) lfibGenSourceSetupAlt(source);
}

// What the agent published for the source goes as well, even when an earlier run did it, which crashed. The machines
// must not wait for those who still look at the bundle: they would withdraw what their successors have published.
void LabelSources::switchOff(Source source) {
  if (const auto instance = ctx_->status->lfibCollDel(source)) {
    ctx_->status->lfibMemtabInput()->lfibDel(source);
    if (const auto bundle = lfibGenSourceColl_->lfibGenDel(source)) bundle->machines.end();
    lfibNumbers_.handleLfibEnd(source, instance->memtabLfib());
  }
  ctx_->mplsApiStatus->extraForwardingInfoDel(source);
  grState_->libProducerGrCollDel(source);
  if (source == Source::ldp) {
    ctx_->ldpTunnelTable->entryDelAll();
    ctx_->ldpNexthopConfig->vrfDelAll();
    ctx_->ldpLdpOverRsvpNexthopConfig->vrfDelAll();
  }
}

// What a source is made of: its inputs, then its machines. They follow the way of a FEC, from what finds its next hops
// to what makes its route; last comes what brings in the label bindings, and sets all of it going.
void LabelSources::lfibGenSourceSetupAlt(Source source) {
  TRACE_HANDLER(source);
  const auto bundle = lfibGenSourceColl_->lfibGenIs(source);
  const auto& config = bundle->lfibGenConfig();
  const auto& fecConfigMap = bundle->fecConfigMap();
  labelBindingSetup(source, *config);
  const auto forwardingInfo = ctx_->mplsApiStatus->extraForwardingInfoIs(source);
  if (source != Source::ldp) return;

  const auto grState = grState_->libProducerGrCollIs(source);
  grState->tunnelProducerIs(true);
  const NexthopResolver ldp{ctx_->ldpNexthopConfig, ctx_->ldpNexthopStatus, ctx_->nexthopResolverForwardingStatus};
  const NexthopResolver ldpOverRsvp{ctx_->ldpLdpOverRsvpNexthopConfig, ctx_->ldpLdpOverRsvpNexthopStatus,
                                    ctx_->ldpOverRsvpNexthopResolverForwardingStatus};

  Kiv::Machines& machines = bundle->machines;
  machines.run<LdpLfibNexthopSmManager>(fecConfigMap, grState, ldp, ldpOverRsvp, ctx_->scheduler);
  machines.run<FecForwardingInfoSm>(fecConfigMap, forwardingInfo, ctx_->scheduler);
  machines.run<EntropyLabelSm>(fecConfigMap, config->peerLabelBindingTable(), forwardingInfo);
  machines.run<FecConfigSm>(config, fecConfigMap, ctx_->mplsRoutingInfo, ctx_->scheduler);
  machines.run<LfibGenSm>(config, fecConfigMap, forwardingInfo, ctx_->routingHwStatus, ctx_->scheduler,
                          Mpls::lfibWriterFactory(ctx_->status->lfibColl(source)->memtabLfib()),
                          fecTunnelsFactory(source, *config, ctx_->ldpTunnelTable, ctx_->scheduler), grState);
  machines.run<LdpLfibGenConfigSm>(ctx_->ldpStatusColl, config);
  TRACE_DECISION("Set up LDP LIB SM");
  machines.run<LdpMplsLibSmManager>(ctx_->ldpStatusColl, config, ctx_->ldpCommonLibLabelBindingTable, ctx_->scheduler);
}

// A source that leads from one protocol to another uses the tables that belong to theirs.
void LabelSources::labelBindingSetup(Source source, LfibGenConfig& config) const {
  const Bindings bindings = *bindingsOf(source);
  if (bindings.local == source) {
    config.localLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTable>());
    config.peerLabelBindingTableIs(Lumo::make<Mpls::LabelBindingTableColl>());
    config.intfIpToIdIs(Lumo::make<Mpls::IntfIpToRouterIdMappingTable>());
  } else {
    const LfibGenConfig& local = *lfibGenSourceColl_->lfibGen(bindings.local)->lfibGenConfig();
    const LfibGenConfig& peer = *lfibGenSourceColl_->lfibGen(bindings.peer)->lfibGenConfig();
    config.localLabelBindingTableIs(local.localLabelBindingTable());
    config.peerLabelBindingTableIs(peer.peerLabelBindingTable());
    config.intfIpToIdIs(peer.intfIpToId());
  }
}

void LabelSources::handleSrTePolicyLfib(const ProtocolStatus& protocols) {
  TRACE_HANDLER();
  LfibMemtabInput& input = *ctx_->status->lfibMemtabInput();
  if (lfibSourceEnabled(Source::srTePolicy, protocols)) {
    input.lfibIs(Source::srTePolicy, ctx_->srTePolicyLfib);
    input.lfibIs(Source::srP2mp, ctx_->srP2mpLfib);
  } else {
    input.lfibDel(Source::srTePolicy);
    input.lfibDel(Source::srP2mp);
  }
}

}  // namespace MplsAgent
