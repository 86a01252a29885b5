#include "MplsAgent/merge/LfibMemtabMergeSm.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibMemtabMergeSm");

using Mpls::LfibDot1qTagToVlanKey;
using Mpls::LfibStatus;

// Why a label's source stays or changes. held: `source` has a route for it now, and no lower-numbered source has.
static const char* reason(Mpls::LFib::Source source, bool held, Mpls::LFib::Source active) {
  if (active == Mpls::LFib::Source::none) return "Active source is unknown, recalculate";
  if (active < source) return "Active Source is higher priority than new source";
  if (active == source)
    return held ? "Active source is the current source" : "Active source is being removed, recalculate";
  return held ? "Active source is lower priority than new source" : "New source was higher priority. Internal error";
}

LfibMemtabMergeSm::LfibMemtabMergeSm(const Ptr<const LfibMemtabInput>& lfibInput, Ptr<LfibStatus> lfib,
                                     Ptr<const Mpls::Config> mplsConfig, const Ptr<Zok::TaskScheduler>& scheduler)
    : lfib_(std::move(lfib)),
      mplsConfig_(std::move(mplsConfig)),
      walks_(this, scheduler, "LfibMemtabMergeSm"),
      withdrawals_(this, scheduler, "LfibMemtabMergeSm-withdrawals") {
  watch<Mpls::Config::labelPhpModeAttr>(mplsConfig_, [this] { handleLabelPhpMode(); });
  followEach<LfibMemtabInput::lfibAttr>(lfibInput, [this](Source source, const Ptr<const LfibStatus>& now,
                                                          const Ptr<const LfibStatus>&) {
    watch<LfibStatus::lfibRouteAttr>(now, [this, source](const Mpls::RouteKey& key) { handleLfibRoute(source, key); });
    watch<LfibStatus::viaSetAttr>(now,
                                  [this, source](const Mpls::LfibViaSetKey& key) { handleLfibViaSet(source, key); });
    LfibStatus::viaTables([&]<class Table>() {
      watch<Table>(now, [this, source](const Mpls::LfibViaKey& key) { handleLfibVia(source, key); });
    });
    watch<LfibStatus::dot1qTagToVlanCollAttr>(
        now, [this, source](const LfibDot1qTagToVlanKey& key) { handleDot1qTagToVlanColl(source, key); });
    watch<LfibStatus::dot1qTagToVlanCollAttr, Mpls::LfibDot1qTagToVlan::dot1qTagToVlanIdAttr>(
        now,
        [this, source](const LfibDot1qTagToVlanKey& key, uint16_t tag) { handleDot1qTagToVlanId(source, key, tag); });
    handleLfibSource(source, now);
  });
}

void LfibMemtabMergeSm::handleLfibSource(Source source, const Ptr<const LfibStatus>& now) {
  TRACE_HANDLER(source);
  LUMO_ASSERT(static_cast<size_t>(source) < inputs_.size());
  if (input(source)) withdraw(source);
  const auto number = static_cast<size_t>(source);
  inputs_[number] = now;
  const uint32_t change = ++changes_[number];
  if (!now) return;
  // Routes come last, so that the merged LFIB has the via sets and vias to which they lead. If the source comes or goes
  // again before these walks are through, they leave the rest to its new walks.
  const auto copy = [&](const auto& members, auto handle) {
    walks_.add(members, [=, this](const auto& entry) {
      if (changes_[number] == change) handle(entry);
    });
  };
  copy(now->dot1qTagToVlanColl(), [=, this](const auto& entry) { handleDot1qTagToVlanColl(source, entry.kivKey()); });
  LfibStatus::viaTables(
      [&]<class Table>() { copy(Table::of(*now), [=, this](const auto& via) { handleLfibVia(source, via.key()); }); });
  copy(now->viaSet(), [=, this](const auto& viaSet) { handleLfibViaSet(source, viaSet.key()); });
  copy(now->lfibRoute(), [=, this](const auto& route) { handleLfibRoute(source, route.key()); });
}

// What has come from the source is found by walks through the whole merged LFIB. Until they begin, they serve every
// source that goes, however often.
void LfibMemtabMergeSm::withdraw(Source source) {
  if (withdrawn_.none()) withdrawals_.then([this] { walkOverWithdrawn(); });
  withdrawn_.set(static_cast<size_t>(source));
}

// Reviews everything in the merged LFIB that has come from these sources. Their former LFIBs can't say what that is,
// for they may have changed since. The routes come first: a label's route may move to another source, and must not lose
// its vias before. So a source that goes again meanwhile is left to the next walks.
void LfibMemtabMergeSm::walkOverWithdrawn() {
  sought_ = std::exchange(withdrawn_, {});
  const auto isSought = [this](Source source) { return (sought_ & ~withdrawn_).test(static_cast<size_t>(source)); };
  withdrawals_.add(lfib_->lfibRoute(), [=, this](const auto& route) {
    if (isSought(route.source)) handleLfibRoute(route.source, route.key());
  });
  withdrawals_.add(Kiv::MapRange<Mpls::RouteKey, Source>(mismatched_), [=, this](const auto& entry) {
    if (isSought(entry.value)) handleLfibRoute(entry.value, entry.k);
  });
  withdrawals_.add(lfib_->viaSet(), [=, this](const auto& viaSet) {
    if (isSought(viaSet.key().source)) handleLfibViaSet(viaSet.key().source, viaSet.key());
  });
  LfibStatus::viaTables([&]<class Table>() {
    withdrawals_.add(Table::of(*lfib_), [=, this](const auto& via) {
      if (isSought(via.key().source)) handleLfibVia(via.key().source, via.key());
    });
  });
  // If a source is back by then, its entry is copied anew, without the tags that it has dropped meanwhile.
  for (size_t number = 0; number < Mpls::LFib::kSourceCount; ++number) {
    const auto source = static_cast<Source>(number);
    if (!isSought(source)) continue;
    withdrawals_.add(dot1qKeys_->values(source), [this, source](const LfibDot1qTagToVlanKey& key) {
      lfib_->dot1qTagToVlanCollDel(key);
      handleDot1qTagToVlanColl(source, key);
    });
  }
}

// Passes over the vias of a source that has gone. withdrawals_ removes them once its labels have moved to other
// sources.
void LfibMemtabMergeSm::handleLabelPhpMode() {
  TRACE_HANDLER();
  walks_.addOnce(lfib_->mplsVia(), [this](const Mpls::LfibMplsVia& via) {
    const Source source = via.key().source;
    if (via.labelAction == Zonet::MplsLabelAction::pop && input(source) && input(source)->mplsViaHas(via.key()))
      handleLfibVia(source, via.key());
  });
}

void LfibMemtabMergeSm::handleLfibRoute(Source source, const Mpls::RouteKey& key) {
  TRACE_HANDLER(source, key);
  const Mpls::LfibRoute* route = nullptr;
  size_t number = 0;
  while (!route && ++number < inputs_.size())
    if (inputs_[number]) route = LfibStatus::lfibRouteAttr::read(*inputs_[number], key);
  const Source active = route ? static_cast<Source>(number) : Source::none;
  TRACE_DECISION("{}{}; active source: {}", reason(source, active == source, activeSource(key)),
                 route ? "" : ", not found", static_cast<unsigned>(active));

  mismatched_.take(key);
  if (route && route->source == active) {
    const Mpls::LfibRoute winner = *route;
    if (!lfib_->viaSetHas(winner.viaSetKey) && copyWay(active, winner.viaSetKey)) return handleLfibRoute(source, key);
    return lfib_->lfibRouteIs(winner);
  }
  if (route) {
    TRACE_AT(1, "source mismatch: {} / {}", route->source, active);
    mismatched_.insert({key, active});
  }
  lfib_->lfibRouteDel(key);
}

// The source that has the label so far; none when no source had a route for it.
Mpls::LFib::Source LfibMemtabMergeSm::activeSource(const Mpls::RouteKey& key) const {
  if (const Mpls::LfibRoute* route = LfibStatus::lfibRouteAttr::read(*lfib_, key)) return route->source;
  const auto* mismatch = mismatched_.find(key);
  return mismatch ? mismatch->value : Source::none;
}

// For a label that falls to a source whose LFIB is still being copied: the route must not come before its via set.
// Returns whether that is there now.
bool LfibMemtabMergeSm::copyWay(Source source, const Mpls::LfibViaSetKey& key) {
  const auto viaSet = input(source)->viaSetFind(key);
  if (!viaSet) return false;
  for (const Mpls::LfibViaKey& via : viaSet->viaKey()) handleLfibVia(source, via);
  for (const Mpls::LfibViaKey& via : viaSet->backupViaKey()) handleLfibVia(source, via);
  handleLfibViaSet(source, key);
  return lfib_->viaSetHas(key);
}

void LfibMemtabMergeSm::handleLfibViaSet(Source source, const Mpls::LfibViaSetKey& key) {
  TRACE_HANDLER(source, key);
  if (!isOwn(source, key.source)) return;
  if (const Mpls::LfibViaSet* viaSet = input(source) ? LfibStatus::viaSetAttr::read(*input(source), key) : nullptr)
    lfib_->viaSetIs(*viaSet);
  else
    lfib_->viaSetDel(key);
}

void LfibMemtabMergeSm::handleLfibVia(Source source, const Mpls::LfibViaKey& key) {
  TRACE_HANDLER(source, key);
  if (!isOwn(source, key.source)) return;
  const bool known = LfibStatus::viaTable(key.viaType, [&]<class Table>() {
    const auto* via = input(source) ? Table::read(*input(source), key) : nullptr;
    if (!via) return void(Table::del(*lfib_, key));
    auto merged = *via;
    if constexpr (std::is_same_v<Table, LfibStatus::mplsViaAttr>) applyPhpMode(merged);
    Table::is(*lfib_, std::move(merged));
  });
  if (!known)
    TRACE_AT(1, "{}: {}", key.viaType == Mpls::LfibViaType::none ? "Unknown via type" : "Via type is too large", key);
}

void LfibMemtabMergeSm::handleDot1qTagToVlanColl(Source source, const LfibDot1qTagToVlanKey& key) {
  TRACE_HANDLER(source, key.value);
  const auto entry = input(source) ? input(source)->dot1qTagToVlanColl(key) : nullptr;
  if (!entry) {
    dot1qKeys_->linkDel(source, key);
    lfib_->dot1qTagToVlanCollDel(key);
    return;
  }
  dot1qKeys_->linkIs(source, key);
  const auto merged = lfib_->dot1qTagToVlanCollIs(key);
  for (const auto& [tag, vlanId] : entry->dot1qTagToVlanId()) merged->dot1qTagToVlanIdIs(tag, vlanId);
}

void LfibMemtabMergeSm::handleDot1qTagToVlanId(Source source, const LfibDot1qTagToVlanKey& key, uint16_t tag) {
  TRACE_HANDLER(source, key.value, tag);
  const auto entry = input(source) ? input(source)->dot1qTagToVlanColl(key) : nullptr;
  if (!entry) return;
  if (entry->dot1qTagToVlanIdHas(tag)) {
    dot1qKeys_->linkIs(source, key);
    lfib_->dot1qTagToVlanCollIs(key)->dot1qTagToVlanIdIs(tag, entry->dot1qTagToVlanId(tag));
  } else if (const auto merged = lfib_->dot1qTagToVlanColl(key)) {
    merged->dot1qTagToVlanIdDel(tag);
  }
}

// An entry under the number of another source is left out, and that source's own stays.
bool LfibMemtabMergeSm::isOwn(Source source, Source named) {
  if (named == source) return true;
  TRACE_AT(1, "source mismatch: {} / {}", named, source);
  return false;
}

// A static route's own ttlFlag says what becomes of the TTL.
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
