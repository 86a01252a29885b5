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
                    [this] { withdrawLeftovers(); }) {
  watch<SrContext::srIgpCtxAttr>(srContext_, [this](const std::string& igpName) {
    if (igpName == igp_.igpName) updateTiLfaSms();
  });
  watch<LfibGenSourceColl::lfibGenAttr>(lfibGenSourceColl_, [this](Source source) {
    if (source == igp_.v4Pfx || source == igp_.v6Pfx) updateTiLfaSms();
  });
}

void SrIgpTiLfaSm::handleInitialized() {
  leftoverTask_.start(Zok::kSweepDelay);
  updateTiLfaSms();
}

void SrIgpTiLfaSm::updateTiLfaSms() {
  TRACE_HANDLER();
  const auto ctx = srContext_->srIgpCtx(std::string(igp_.igpName));
  const TiLfa::PrefixFecs v4 = prefixFecs(igp_.v4Pfx), v6 = prefixFecs(igp_.v6Pfx);
  const bool sourcesOn = v4.fecConfigMap && (v6.fecConfigMap || igp_.v6Pfx == Source{});
  if (ctx && sourcesOn && TiLfa::CspfClient::serves(igp_.igpSource)) {
    leftoverTask_.stop();
    tiLfaRootSm_.ensure(surroundings_, ctx, v4, v6);
  } else {
    tiLfaRootSm_.drop();
  }
}

TiLfa::PrefixFecs SrIgpTiLfaSm::prefixFecs(Source source) const {
  const auto bundle = lfibGenSourceColl_->lfibGen(source);
  return bundle ? TiLfa::PrefixFecs{bundle->fecConfigMap(), bundle->fecIdInfoTable()} : TiLfa::PrefixFecs();
}

void SrIgpTiLfaSm::withdrawLeftovers() {
  TRACE_HANDLER();
  const auto protectedSegment =
      surroundings_.entityManager->entity<Memtab::SegmentRouting::ProtectedSegment>(igp_.protectedSegmentPath());
  if (protectedSegment) TiLfa::withdrawLeftovers(surroundings_, igp_.igpSource, *protectedSegment);
}

}  // namespace MplsAgent
