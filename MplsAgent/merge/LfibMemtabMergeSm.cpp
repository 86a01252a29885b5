#include "MplsAgent/merge/LfibMemtabMergeSm.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibMemtabMergeSm");

using Mpls::LfibStatus;

LfibMemtabMergeSm::LfibMemtabMergeSm(const Kiv::Ptr<const LfibMemtabInput>& lfibInput, Kiv::Ptr<LfibStatus> lfib,
                                     Kiv::Ptr<const Mpls::Config> mplsConfig, Kiv::Ptr<Zok::TaskScheduler> scheduler)
    : lfib_(std::move(lfib)),
      mplsConfig_(std::move(mplsConfig)),
      walks_(this, std::move(scheduler), "LfibMemtabMergeSm") {
  watch<Mpls::Config::labelPhpModeAttr>(mplsConfig_, [this] { handleLabelPhpMode(); });
  followEach<LfibMemtabInput::lfibAttr>(
      lfibInput, [this](Source source, const Kiv::Ptr<const LfibStatus>& now, const Kiv::Ptr<const LfibStatus>&) {
        watch<LfibStatus::lfibRouteAttr>(now, [this](const Mpls::RouteKey& key) { handleLfibRoute(key); });
        watch<LfibStatus::viaSetAttr>(
            now, [this, source](const Mpls::LfibViaSetKey& key) { handleLfibViaSet(source, key); });
        LfibStatus::viaTables([&]<class Table>() {
          watch<Table>(now, [this, source](const Mpls::LfibViaKey& key) { handleLfibVia(source, key); });
        });
        handleLfibSource(source, now);
      });
}

void LfibMemtabMergeSm::handleLfibSource(Source source, const Kiv::Ptr<const LfibStatus>& now) {
  TRACE_HANDLER(source);
  LUMO_ASSERT(source <= Source::debug);
  auto& input = inputs_[static_cast<size_t>(source)];
  if (input) withdraw(source);
  input = now;
  if (!now) return;
  // Whoever follows a route from then on finds all of it.
  LfibStatus::viaTables([&]<class Table>() {
    walks_.add(Table::of(*now), [this, source](const auto& via) { handleLfibVia(source, via.key()); });
  });
  walks_.add(now->viaSet(), [this, source](const auto& viaSet) { handleLfibViaSet(source, viaSet.key()); });
  walks_.add(now->lfibRoute(), [this](const auto& route) { handleLfibRoute(route.key()); });
}

// Looks again at everything that has come from a source. Its former LFIB may have changed since, so it is no guide.
void LfibMemtabMergeSm::withdraw(Source source) {
  walks_.add(lfib_->lfibRoute(), [this, source](const auto& route) {
    if (route.source == source) handleLfibRoute(route.key());
  });
  walks_.add(Kiv::SetRange<Mpls::RouteKey>(mismatched_), [this](const auto& key) { handleLfibRoute(key); });
  walks_.add(lfib_->viaSet(), [this, source](const auto& viaSet) {
    if (viaSet.key().source == source) handleLfibViaSet(source, viaSet.key());
  });
  LfibStatus::viaTables([&]<class Table>() {
    walks_.add(Table::of(*lfib_), [this, source](const auto& via) {
      if (via.key().source == source) handleLfibVia(source, via.key());
    });
  });
}

void LfibMemtabMergeSm::handleLabelPhpMode() {
  TRACE_HANDLER();
  walks_.addOnce(lfib_->mplsVia(), [this](const Mpls::LfibMplsVia& via) {
    if (via.labelAction == Zonet::MplsLabelAction::pop) handleLfibVia(via.key().source, via.key());
  });
}

void LfibMemtabMergeSm::handleLfibRoute(const Mpls::RouteKey& key) {
  TRACE_HANDLER(key);
  const Mpls::LfibRoute* route = nullptr;
  size_t source = 0;
  while (!route && ++source < inputs_.size())
    if (inputs_[source]) route = LfibStatus::lfibRouteAttr::read(*inputs_[source], key);
  TRACE_DECISION("active source: {}", route ? source : 0);
  const bool matches = !route || route->source == static_cast<Source>(source);
  if (matches) {
    mismatched_.take(key);
  } else {
    TRACE_AT(1, "source mismatch: {} / {}", route->source, static_cast<Source>(source));
    if (!mismatched_.find(key)) mismatched_.insert({key});
  }
  if (route && matches)
    lfib_->lfibRouteIs(*route);
  else
    lfib_->lfibRouteDel(key);
}

void LfibMemtabMergeSm::handleLfibViaSet(Source source, const Mpls::LfibViaSetKey& key) {
  TRACE_HANDLER(source, key);
  if (!isOwn(source, key.source)) return;
  const auto& input = inputs_[static_cast<size_t>(source)];
  if (const Mpls::LfibViaSet* viaSet = input ? LfibStatus::viaSetAttr::read(*input, key) : nullptr)
    lfib_->viaSetIs(*viaSet);
  else
    lfib_->viaSetDel(key);
}

void LfibMemtabMergeSm::handleLfibVia(Source source, const Mpls::LfibViaKey& key) {
  TRACE_HANDLER(source, key);
  if (!isOwn(source, key.source)) return;
  const auto& input = inputs_[static_cast<size_t>(source)];
  const bool known = LfibStatus::viaTable(key.viaType, [&]<class Table>() {
    const auto* via = input ? Table::read(*input, key) : nullptr;
    if (!via) return void(Table::del(*lfib_, key));
    auto merged = *via;
    if constexpr (std::is_same_v<Table, LfibStatus::mplsViaAttr>) applyPhpMode(merged);
    Table::is(*lfib_, std::move(merged));
  });
  if (!known)
    TRACE_AT(1, "{}: {}", key.viaType == Mpls::LfibViaType::none ? "Unknown via type" : "Via type is too large", key);
}

// An entry under the number of another source is left out, and that source's own stays.
bool LfibMemtabMergeSm::isOwn(Source source, Source named) {
  if (named == source) return true;
  TRACE_AT(1, "source mismatch: {} / {}", named, source);
  return false;
}

// Static routes say themselves what becomes of the TTL.
void LfibMemtabMergeSm::applyPhpMode(Mpls::LfibMplsVia& via) const {
  if (via.labelAction != Zonet::MplsLabelAction::pop) return;
  const Mpls::LabelPopMode& mode = mplsConfig_->labelPhpMode();
  if (mode.ttlMode != Mpls::TtlMode::none) {
    via.ttlMode = mode.ttlMode;
    if (via.key().source != Source::staticMpls) via.ttlFlag = mode.ttlMode == Mpls::TtlMode::uniform;
  }
  if (mode.dscpMode != Mpls::TtlMode::none) via.dscpMode = mode.dscpMode;
}

}  // namespace MplsAgent
