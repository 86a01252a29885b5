/*
 * Sets up, for each producer in MplsGrState, the machines that judge its links of the chain, and
 * passes the host's stages on to MplsGrSm. The traits of a label source decide which machines it
 * gets. They are made anew whenever the producer's entry changes and dropped when it goes. Only
 * the stage "SystemLfibReady" is held back here, until "TunnelTablesReady" is complete.
 */
#include "MplsAgent/gr/GracefulRestartSm.h"

#include "MplsAgent/gr/InputReadySm.h"
#include "MplsAgent/gr/MplsGrSm.h"
#include "MplsAgent/gr/ProducerReadySm.h"
#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsGrSm");

GracefulRestartSm::GracefulRestartSm(Inputs inputs) : in_(std::move(inputs)) {
  // The request for the stage and the completion of the one before may come in either order, so
  // both lead to the same check.
  watch<MplsGrState::tunnelTablesReadyCompletionAttr>(in_.grState, [this] { maybeStartSystemLfibReady(); });
}

GracefulRestartSm::~GracefulRestartSm() = default;

void GracefulRestartSm::handleInitialized() {
  TRACE_HANDLER();
  // doStage uses grSm_ without a test, so the host may call it only after this.
  grSm_ = Kiv::machine<MplsGrSm>(in_.stagesHelper, in_.grState, in_.routeStatus, in_.adjacencies, in_.outputBacklog,
                                 in_.scheduler);
  followEach<MplsGrState::libProducerGrCollAttr>(in_.grState,
                                                 [this](Source source, auto&, auto&) { handleLibProducer(source); });
  followEach<MplsGrState::lfibProducerGrCollAttr>(in_.grState,
                                                  [this](Source source, auto&, auto&) { handleLfibProducer(source); });
}

void GracefulRestartSm::doStage(const std::string& stage) {
  if (stage != kSystemLfibReady) return grSm_->doStage(stage);
  systemLfibReadyRequested_ = true;
  maybeStartSystemLfibReady();
}

// Starts "SystemLfibReady" only when this run has completed "TunnelTablesReady". If an earlier run crashed between the
// two, the host calls for "SystemLfibReady" while this run is still at the first.
void GracefulRestartSm::maybeStartSystemLfibReady() {
  if (systemLfibReadyRequested_ && in_.grState->tunnelTablesReadyCompletion()) grSm_->doStage(kSystemLfibReady);
}

void GracefulRestartSm::handleLibProducer(Source source) {
  TRACE_HANDLER(source);
  // The old machines hold the old producer, so they go first, also when a new entry has taken its
  // place.
  readySms_.erase(source);
  const auto producer = in_.grState->libProducerGrColl(source);
  if (!producer) return;
  Kiv::Machines& machines = readySms_[source];
  const LfibGenTraits& traits = lfibGenTraits(source);
  // A source that joins two protocols has to wait for the inputs of both, so this test comes
  // first. What is left has one protocol, LDP or segment routing.
  if (traits.local != traits.peer)
    machines.run<MplsGrStitchingInputReadySm>(in_.grState, producer);
  else if (traits.local == LabelProtocol::ldp)
    machines.run<MplsGrLdpInputReadySm>(in_.grState, *in_.ldpCommonLibLabelBindingTable, in_.ldpImportBacklog,
                                        producer);
  else
    maybeSetupGrSrInputReadySm(producer, machines);

  if (traits.nextHops == LfibGenTraits::NextHops::resolvers)
    machines.run<MplsGrLdpFibReadySm>(producer);
  else
    machines.run<MplsGrSrFibReadySm>(in_.grState, producer);
}

// If the producer's IGP has no SrIgpContext any more, there is nothing to set up: the producer is about to go too.
void GracefulRestartSm::maybeSetupGrSrInputReadySm(const Ptr<Mpls::LibProducerGrState>& producer,
                                                   Kiv::Machines& machines) const {
  const Source source = producer->source();
  for (const auto& [igpName, ctx] : in_.srContext->srIgpCtx()) {
    // A source belongs to an IGP if it is one of the sources that the IGP's context names for its
    // prefixes or proxy segments.
    const SrIgpMplsSource& igp = ctx->mplsSource();
    if (source == igp.v4Pfx || source == igp.v6Pfx || source == igp.srProxySegDefaultPop)
      machines.run<MplsGrSrInputReadySm>(in_.grState, *ctx, producer);
  }
}

void GracefulRestartSm::handleLfibProducer(Source source) {
  TRACE_HANDLER(source);
  // Both kinds of producer share readySms_, so a source may be of one kind only: the handler of
  // one would erase the machines of the other.
  readySms_.erase(source);
  const auto producer = in_.grState->lfibProducerGrColl(source);
  const auto lfib = in_.lfibMemtabInput->lfib(source);
  if (producer && lfib) readySms_[source].run<LfibStatusGrSm>(in_.grState, *lfib, producer);
}

}  // namespace MplsAgent
