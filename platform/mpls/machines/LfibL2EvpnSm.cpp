/*
 * Derives from a route's vias how its frames are bridged. review() writes the label's entry and
 * hands the dot1q key to updateTags(), which writes the entries for the tags. tags_ remembers the
 * tags written for each route, and dot1qKeys_ the key it uses, so that a change under that key
 * leads back to its routes.
 */
#include "platform/mpls/machines/LfibL2EvpnSm.h"

#include "platform/trace/Trace.h"

namespace Mpls {
namespace {

TRACE_MODULE("LfibL2EvpnSm");

constexpr uint8_t kControlWord = 1;  // the bit of a via's `flags` that says that a control word follows the label

struct Bridging {
  LfibL2EvpnLabelInfo labelInfo;
  LfibDot1qTagToVlanKey dot1qKey;
};

// Goes by the fields that a via type has, so unicast and flood vias share a branch. Other types,
// like a missing via, give nothing.
template <class Via>
std::optional<Bridging> bridgingOf(const Via* via) {
  if (!via) return {};
  if constexpr (requires { via->vlanId; })
    return Bridging{{.vlanId = via->vlanId, .controlWord = (via->flags & kControlWord) != 0}, {}};
  else if constexpr (requires { via->dot1qTagToVlanKey; })
    return Bridging{{.dot1qTranslation = true}, via->dot1qTagToVlanKey};
  else
    return {};
}

}  // namespace

// routesOf_ is built on dot1qKeys_, which must stay declared before it.
LfibL2EvpnSm::LfibL2EvpnSm(const Ptr<const LfibStatus>& lfib, const Ptr<const LfibTrackingStatus>& tracking,
                           Ptr<LfibL2EvpnStatus> output, const Ptr<Zok::TaskScheduler>& scheduler)
    : LfibRouteReviewSm(lfib, *tracking, scheduler, "LfibL2EvpnSm"),
      output_(std::move(output)),
      routesOf_(this, scheduler, "LfibL2EvpnSm", dot1qKeys_.reverse(),
                [this](auto&, const RouteKey& route) { reviewLater(route); }) {
  // These are the via types for which bridgingOf() finds something; a new one must be added here
  // too.
  watchVias<LfibStatus::vlanViaAttr, LfibStatus::evpnVlanFloodViaAttr, LfibStatus::evpnVlanAwareViaAttr,
            LfibStatus::evpnVlanAwareFloodViaAttr>();
  watch<LfibStatus::dot1qTagToVlanCollAttr>(lfib, [this](const LfibDot1qTagToVlanKey& key) { routesOf_.add(key); });
  watch<LfibStatus::dot1qTagToVlanCollAttr, LfibDot1qTagToVlan::dot1qTagToVlanIdAttr>(
      lfib, [this](const LfibDot1qTagToVlanKey& key, uint16_t) { routesOf_.add(key); });
}

void LfibL2EvpnSm::review(const RouteKey& route, std::span<const LfibViaKey> vias) {
  TRACE_HANDLER(route);
  std::optional<Bridging> bridging;
  for (const LfibViaKey& key : vias) {
    LfibStatus::viaTable(key.viaType, [&]<class Table>() { bridging = bridgingOf(Table::read(lfib(), key)); });
    // A via that is still missing is passed over; its arrival brings another review, in which it
    // may decide.
    if (bridging) break;
  }
  if (bridging)
    output_->labelInfoIs(route.label, bridging->labelInfo);
  else
    output_->labelInfoDel(route.label);
  // The empty key clears the tags left from an earlier dot1q entry.
  updateTags(route, bridging ? bridging->dot1qKey : LfibDot1qTagToVlanKey());
}

void LfibL2EvpnSm::updateTags(const RouteKey& route, const LfibDot1qTagToVlanKey& key) {
  // Linked even while the entry is absent, so that its arrival brings the route back.
  dot1qKeys_.valuesAre(route, std::span(&key, key ? 1 : 0));
  const auto entry = key ? lfib().dot1qTagToVlanColl(key) : nullptr;
  for (const uint16_t tag : tags_->values(route)) {
    // A tag that now stands for VLAN 0 goes like a missing one. A tag that changes from VLAN 941
    // to 942 stays and is overwritten below.
    if (entry && entry->dot1qTagToVlanId(tag)) continue;
    tags_->linkDel(route, tag);
    output_->vlanAwareDecapKeyToVlanIdMapDel({route.label.value(), tag});
  }
  if (!entry) return;
  for (const auto& [tag, vlanId] : entry->dot1qTagToVlanId()) {
    if (!vlanId) continue;
    tags_->linkIs(route, tag);
    output_->vlanAwareDecapKeyToVlanIdMapIs({route.label.value(), tag}, vlanId);
  }
}

}  // namespace Mpls
