/*
 * Two flags are worked out here, one from the MPLS configuration and the BGP LU route count, the
 * other from the configuration alone, and copied into the settings of the label sources. Each
 * update method recomputes its flag, stops if nothing has changed, and otherwise writes it to the
 * sources whose traits follow that flag. A source that turns up later is given both by
 * handleLfibGen(), if its traits ask for them.
 */
#include "MplsAgent/agent/SrOptimizationSm.h"

#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("Mpls");

SrOptimizationSm::SrOptimizationSm(Ptr<const Mpls::Config> mplsConfig, Ptr<const Mpls::LfibStatus> bgpLuLfib,
                                   Ptr<const LfibGenSourceColl> lfibGenSourceColl)
    : mplsConfig_(std::move(mplsConfig)),
      bgpLuLfib_(std::move(bgpLuLfib)),
      lfibGenSourceColl_(std::move(lfibGenSourceColl)) {
  watch<Mpls::Config::optimizeSrTunnelsAttr>(mplsConfig_, [this] { updateOptimiseSrTunnels(); });
  watch<Mpls::Config::optimizeLfibRoutesAttr>(mplsConfig_, [this] { updateEnableLfibOptimizations(); });
  watch<Mpls::LfibStatus::lfibRouteAttr>(bgpLuLfib_, [this](auto&) { updateOptimiseSrTunnels(); });
  watch<LfibGenSourceColl::lfibGenAttr>(lfibGenSourceColl_, [this](auto source) { handleLfibGen(source); });
}

void SrOptimizationSm::handleInitialized() {
  // Must come before the loop, because handleLfibGen() writes whatever the member holds at that
  // moment, and that is true until it is computed here.
  optimizeSrTunnels_ = wantsOptimizedTunnels();
  for (const LfibGenSource& bundle : lfibGenSourceColl_->lfibGen()) handleLfibGen(bundle.source());
  updateEnableLfibOptimizations();
}

void SrOptimizationSm::handleLfibGen(Mpls::LFib::Source source) {
  const auto bundle = lfibGenSourceColl_->lfibGen(source);
  if (!bundle || !lfibGenTraits(source).startsWithOptimizationSettings) return;
  bundle->lfibGenConfig()->optimizeMplsTunnelsIs(optimizeSrTunnels_);
  bundle->lfibGenConfig()->enableLfibOptimizationsIs(enableLfibOptimizations_);
}

bool SrOptimizationSm::wantsOptimizedTunnels() const {
  if (mplsConfig_->optimizeSrTunnels() && bgpLuLfib_->lfibRoutes() == 0) {
    TRACE_DECISION("SR tunnel optimization is enabled");
    return true;
  }
  TRACE_DECISION("SR tunnel optimization is disabled");
  TRACE_DECISION("Number of BGPLU routes {}", bgpLuLfib_->lfibRoutes());
  return false;
}

void SrOptimizationSm::updateOptimiseSrTunnels() {
  const bool wanted = wantsOptimizedTunnels();
  // std::exchange() stores the new value and returns the old one. When BGP LU goes from 5 routes
  // to 6, the flag was false and stays false, so the sources are not written to again.
  if (std::exchange(optimizeSrTunnels_, wanted) == wanted) return;
  for (const LfibGenSource& bundle : lfibGenSourceColl_->lfibGen())
    if (lfibGenTraits(bundle.source()).followsTunnelOptimization)
      bundle.lfibGenConfig()->optimizeMplsTunnelsIs(optimizeSrTunnels_);
}

void SrOptimizationSm::updateEnableLfibOptimizations() {
  const bool wanted = mplsConfig_->optimizeLfibRoutes();
  if (wanted)
    TRACE_DECISION("Lfib route optimization is enabled");
  else
    TRACE_DECISION("Lfib route optimization is disabled");
  if (std::exchange(enableLfibOptimizations_, wanted) == wanted) return;
  for (const LfibGenSource& bundle : lfibGenSourceColl_->lfibGen())
    if (lfibGenTraits(bundle.source()).followsLfibOptimization)
      bundle.lfibGenConfig()->enableLfibOptimizationsIs(enableLfibOptimizations_);
}

}  // namespace MplsAgent
