/*
 * Starts and ends the RootSm of one IGP as its inputs come and go. A change of the IGP's context
 * or of either label source leads to handleInputs(), which drops an unwanted RootSm at once but
 * leaves a start to updateTask_. Apart from that, leftoverTask_ calls withdrawLeftovers(), unless
 * updateTiLfaSms() has stopped it first.
 */
#include "MplsAgent/tilfa/SrIgpTiLfaSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SegmentRoutingSm");

using Mpls::LFib::Source;

SrIgpTiLfaSm::SrIgpTiLfaSm(const SrIgpMplsSource& igp, Ptr<const SrContext> srContext,
                           Ptr<LfibGenSourceColl> lfibGenSourceColl, TiLfa::Surroundings surroundings,
                           Ptr<Zok::SweepGate> sweepGate)
    : igp_(igp),
      srContext_(std::move(srContext)),
      lfibGenSourceColl_(std::move(lfibGenSourceColl)),
      surroundings_(std::move(surroundings)),
      leftoverTask_(this, surroundings_.scheduler, std::move(sweepGate), "TiLfaLeftoverTask",
                    [this] { withdrawLeftovers(); }),
      updateTask_(this, surroundings_.scheduler, "TiLfaUpdateTask", [this] { updateTiLfaSms(); }) {
  watch<SrContext::srIgpCtxAttr>(srContext_, [this](const std::string& igpName) {
    if (igpName == igp_.igpName) handleInputs();
  });
  watch<LfibGenSourceColl::lfibGenAttr>(lfibGenSourceColl_, [this](Source source) {
    if (source == igp_.v4Pfx || source == igp_.v6Pfx) handleInputs();
  });
}

void SrIgpTiLfaSm::handleInitialized() {
  leftoverTask_.start(Zok::kSweepDelay);
  handleInputs();
}

// The RootSm ends at once, but a new one starts only in a later turn. Until then, a reaction that is under way may hold
// the former RootSm. If that ended after the new one had started, it would remove the CSPF client that both use.
void SrIgpTiLfaSm::handleInputs() {
  updateTask_.scheduleTask();
  if (!isWanted()) tiLfaRootSm_.drop();
}

bool SrIgpTiLfaSm::isWanted() const {
  // A default Source counts as on, so an IGP that has no label source for one address family isn't
  // held up by it.
  const auto isOn = [this](Source source) { return source == Source{} || prefixFecs(source).fecConfigMap; };
  return srContext_->srIgpCtxHas(std::string(igp_.igpName)) && isOn(igp_.v4Pfx) && isOn(igp_.v6Pfx) &&
         TiLfa::CspfClient::serves(igp_.igpSource);
}

void SrIgpTiLfaSm::updateTiLfaSms() {
  TRACE_HANDLER();
  // Asked again, because the inputs may have changed since the task was scheduled.
  if (!isWanted()) return void(tiLfaRootSm_.drop());
  // From here on the RootSm looks after this IGP's requests, and a later sweep would withdraw them
  // under it.
  leftoverTask_.stop();
  tiLfaRootSm_.ensure(surroundings_, srContext_->srIgpCtx(std::string(igp_.igpName)), prefixFecs(igp_.v4Pfx),
                      prefixFecs(igp_.v6Pfx));
}

TiLfa::PrefixFecs SrIgpTiLfaSm::prefixFecs(Source source) const {
  const auto bundle = lfibGenSourceColl_->lfibGen(source);
  // Without a bundle the result has no fecConfigMap, which isWanted() takes as a source that is
  // off.
  return bundle ? TiLfa::PrefixFecs{bundle->fecConfigMap(), bundle->fecIdInfoTable()} : TiLfa::PrefixFecs();
}

void SrIgpTiLfaSm::withdrawLeftovers() {
  TRACE_HANDLER();
  const auto protectedSegment =
      surroundings_.entityManager->entity<Memtab::SegmentRouting::ProtectedSegment>(igp_.protectedSegmentPath());
  if (protectedSegment) TiLfa::withdrawLeftovers(surroundings_, igp_.igpSource, *protectedSegment);
}

}  // namespace MplsAgent
