/*
 * Brings each change of a route, a via, a version or a whole input down to merge() for one label
 * and metric. merge() asks winner() afresh and makes the merged route equal to the answer. It
 * depends only on what the inputs hold at that moment, so repeated calls for a key do no harm.
 */
#include "platform/mpls/config/RouteConfigMergerSm.h"

namespace Mpls {

RouteConfigMergerSm::RouteConfigMergerSm(Ptr<RouteConfig> merged, const Ptr<const Kiv::Dir>& dynamicInputs,
                                         Ptr<const RouteConfigInput> cliInput, Ptr<Zok::TaskScheduler> scheduler)
    : merged_(std::move(merged)),
      cliInput_(std::move(cliInput)),
      walks_(this, std::move(scheduler), "RouteConfigMergerSm") {
  watchInput(cliInput_);
  followEach<Kiv::Dir::entityPtrAttr>(dynamicInputs, [this](const std::string& name, const auto& now, const auto&) {
    handleDynamicInput(name, Lumo::cast<RouteConfigInput>(now));
  });
}

void RouteConfigMergerSm::handleInitialized() {
  for (const Route& route : cliInput_->route()) merge(route.rkm());
  for (const auto& [name, input] : dynamicInputs_)
    for (const Route& route : input->route()) merge(route.rkm());
}

void RouteConfigMergerSm::watchInput(const Ptr<const RouteConfigInput>& input) {
  using Routes = RouteConfigInput::routeAttr;
  watch<Routes>(input, [this](const RouteKeyAndMetric& rkm) { merge(rkm); });
  watch<Routes, Route::viaAttr>(input, [this](const RouteKeyAndMetric& rkm, const Via&) { merge(rkm); });
  watch<Routes, Route::versionIdAttr>(input, [this](const RouteKeyAndMetric& rkm) { merge(rkm); });
}

// When an input has gone, its routes are looked for in merged_ and not in the input, which its owner may have changed
// since.
void RouteConfigMergerSm::handleDynamicInput(const std::string& name, const Ptr<const RouteConfigInput>& input) {
  // An input replaced under the same name counts as both gone and new, and then both walks below
  // are needed: one for the routes it has now, one for those that only the old one had.
  const bool hadInput = dynamicInputs_.erase(name) > 0;
  if (input) dynamicInputs_.emplace(name, input);
  watchInput(input);
  // Until the machine reacts, noting the input is enough, as handleInitialized() merges the routes
  // of all noted inputs.
  if (!reacts()) return;
  if (input) walks_.add(input->route(), [this](const Route& route) { merge(route.rkm()); });
  if (hadInput) walks_.addOnce(merged_->route(), [this](const Route& route) { merge(route.rkm()); });
}

void RouteConfigMergerSm::merge(const RouteKeyAndMetric& rkm) {
  const Ptr<const Route> from = winner(rkm);
  if (!from) {
    merged_->routeDel(rkm);
    return;
  }
  const Ptr<Route> to = merged_->routeIs(rkm);
  // New vias go in before old ones come out, so the route does not run empty in between: from A, B
  // to B, C it passes through A, B, C.
  for (const Via& via : from->via()) to->viaIs(via);
  for (const Via& via : to->via())
    if (!from->viaHas(via)) to->viaDel(via);
  to->versionIdIs(from->versionId());
}

Ptr<const Route> RouteConfigMergerSm::winner(const RouteKeyAndMetric& rkm) const {
  if (auto route = cliInput_->route(rkm)) return route;
  // The map is sorted by name, so of inputs "a" and "b" with the same label and metric "a" wins.
  for (const auto& [name, input] : dynamicInputs_)
    if (auto route = input->route(rkm)) return route;
  return nullptr;
}

}  // namespace Mpls
