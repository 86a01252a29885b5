#include "MplsAgent/agent/LabelSources.h"

#include <algorithm>

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("Mpls");

using Source = Mpls::LFib::Source;
using Origin = LfibGenTraits::Origin;
using Restart = LfibGenTraits::Restart;

// Calls f(row) for the sources of these origins, in the order of their numbers.
template <class F>
void forEachSource(std::initializer_list<Origin> origins, F f) {
  for (unsigned number = 1; number < Mpls::LFib::kSourceCount; ++number) {
    const LfibGenTraits& traits = lfibGenTraits(Mpls::LFib::SourceInstance(number));
    if (std::ranges::find(origins, traits.origin) != origins.end()) f(traits);
  }
}

// Those that have an instance while they are on.
constexpr auto kWithInstance = {Origin::configuration, Origin::otherAgent, Origin::bindings};

}  // namespace

bool lfibSourceEnabled(Source source, const ProtocolStatus& protocols) {
  const LfibGenTraits& traits = lfibGenTraits(source);
  switch (traits.origin) {
    case Origin::nobody:
      break;
    case Origin::configuration:
    case Origin::otherAgent:
      return true;
    case Origin::srTe:
      return protocols.mplsEnabled && protocols.srTeEnabled;
    case Origin::adjacencies:
      return protocols.isOn(traits.local);
    case Origin::bindings:
      return protocols.isOn(traits.local) && protocols.isOn(traits.peer);
  }
  return false;
}

LabelSources::LabelSources(Ptr<const RootContext> context, Ptr<MplsGrState> grState)
    : ctx_(std::move(context)),
      grState_(std::move(grState)),
      lfibsOfOtherAgents_{{Source::ribInjection, ctx_->gribiLfib},    {Source::bgpL2Evpn, ctx_->bgpL2EvpnLfib},
                          {Source::bgpL3Vpn, ctx_->bgpL3VpnLfib},     {Source::rsvp, ctx_->rsvpLfib},
                          {Source::rsvpAlternate, ctx_->rsvpAltLfib}, {Source::mldp, ctx_->mldpLfib},
                          {Source::pseudowire, ctx_->pwLfibInput},    {Source::srTePolicy, ctx_->srTePolicyLfib},
                          {Source::srP2mp, ctx_->srP2mpLfib}},
      labelProtocols_(ctx_) {}

// Sources that go off end before the tables of their protocols do, and sources that come on find these tables there.
void LabelSources::lfibGenSourceSetup(const ProtocolStatus& protocols) {
  TRACE_HANDLER();
  forEachSource(kWithInstance, [&](const LfibGenTraits& traits) {
    if (lfibSourceEnabled(traits.source, protocols)) return;
    TRACE_DECISION("remove lfibColl entry: {}", traits.source);
    switchOff(traits.source);
  });
  labelProtocols_.lfibGenSmSetup(protocols);
  forEachSource(kWithInstance, [&](const LfibGenTraits& traits) {
    if (!lfibSourceEnabled(traits.source, protocols)) return;
    TRACE_DECISION("create lfibColl entry: {}", traits.source);
    if (traits.origin == Origin::bindings)
      updateBundle(traits, protocols);
    else if (!ctx_->status->lfibCollHas(traits.source))
      switchOn(traits.source);
  });
  handleSrTePolicyLfib(protocols);
}

void LabelSources::switchOn(Source source) {
  const auto instance = ctx_->status->lfibCollIs(source);
  ctx_->lfibNumbers->handleLfibBegin(source, instance->memtabLfib());
  const LfibGenTraits& traits = lfibGenTraits(source);
  ctx_->status->lfibMemtabInput()->lfibIs(
      source, traits.origin == Origin::otherAgent ? lfibOfOtherAgent(source) : instance->memtabLfib());
  if (traits.restart == Restart::lfib) grState_->lfibProducerGrCollIs(source);
}

Ptr<const Mpls::LfibStatus> LabelSources::lfibOfOtherAgent(Source source) const {
  const auto at = lfibsOfOtherAgents_.find(source);
  if (at == lfibsOfOtherAgents_.end()) Lumo::fatal("LabelSources lacks the LFIB of " + stringValue(source));
  return at->second;
}

// A machine withdraws at its end what it has published. So the bundle's machines are ended here, and not with the
// bundle, which others may still hold: they would withdraw what the machines of the source's next bundle have
// published.
void LabelSources::switchOff(Source source) {
  if (const auto instance = ctx_->status->lfibCollDel(source)) {
    ctx_->status->lfibMemtabInput()->lfibDel(source);
    if (const auto bundle = lfibGenSourceColl_->lfibGenDel(source)) bundle->machines.end();
    inputs_.erase(source);
    ctx_->lfibNumbers->handleLfibEnd(source, instance->memtabLfib());
  }
  ctx_->mplsApiStatus->extraForwardingInfoDel(source);
  grState_->libProducerGrCollDel(source);
}

void LabelSources::updateBundle(const LfibGenTraits& traits, const ProtocolStatus& protocols) {
  const Source source = traits.source;
  LfibGenInputs inputs{labelProtocols_.tables(traits.local, protocols), labelProtocols_.tables(traits.peer, protocols)};
  // The machines of a running bundle change over to another intfIpToId by themselves. So it goes to lfibGenConfig(),
  // and the comparison of the inputs, which decides whether the source is built anew, leaves it out.
  const auto intfIpToId = std::exchange(inputs.peer.bindings.intfIpToId, nullptr);
  inputs.local.bindings.intfIpToId = nullptr;

  if (inputs_.contains(source) && inputs_.at(source) != inputs) switchOff(source);
  const bool isNew = inputs_.try_emplace(source, inputs).second;
  if (isNew) switchOn(source);
  const auto bundle = lfibGenSourceColl_->lfibGenIs(source);
  if (intfIpToId) bundle->lfibGenConfig()->intfIpToIdIs(intfIpToId);
  if (isNew)
    lfibGenSourceSetupAlt(*bundle, *ctx_, inputs, ctx_->status->lfibColl(source)->memtabLfib(), libProducerFor(traits));
}

// Null for a source that no graceful restart waits for.
Ptr<Mpls::LibProducerGrState> LabelSources::libProducerFor(const LfibGenTraits& traits) {
  if (traits.restart != Restart::bindings && !(traits.restart == Restart::segments && toggleSrGrSSOToggleEnabled()))
    return nullptr;
  auto producer = grState_->libProducerGrCollIs(traits.source);
  producer->tunnelProducerIs(traits.tunnels != LfibGenTraits::Tunnels::none);
  return producer;
}

void LabelSources::handleSrTePolicyLfib(const ProtocolStatus& protocols) {
  TRACE_HANDLER();
  LfibMemtabInput& input = *ctx_->status->lfibMemtabInput();
  forEachSource({Origin::srTe}, [&](const LfibGenTraits& traits) {
    if (lfibSourceEnabled(traits.source, protocols))
      input.lfibIs(traits.source, lfibOfOtherAgent(traits.source));
    else
      input.lfibDel(traits.source);
  });
}

}  // namespace MplsAgent
