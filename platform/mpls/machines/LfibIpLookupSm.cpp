/*
 * Turns the IP-lookup vias of a reviewed route into output entries. review() works out which
 * entries the route should have now and compares them with written_, which remembers what each
 * route has put into the output. A route that is gone comes with no vias and so loses its entries.
 */
#include "platform/mpls/machines/LfibIpLookupSm.h"

#include <algorithm>

#include "platform/trace/Trace.h"

namespace Mpls {
namespace {

TRACE_MODULE("LfibIpLookupSm");

bool isKnown(PayloadType type) {
  using enum PayloadType;
  return type == mpls || type == ipv4_ || type == ipv6_ || type == automatic;
}

// Label and payload type must match: the IPv4 explicit-null label with an IPv6 payload is still
// listed.
bool isExplicitNull(const LfibIpLookupStatusLabelVrfAf& entry) {
  const bool v4 = entry.label == Zonet::MplsLabel::ipv4ExplicitNull && entry.payloadType == PayloadType::ipv4_;
  const bool v6 = entry.label == Zonet::MplsLabel::ipv6ExplicitNull && entry.payloadType == PayloadType::ipv6_;
  return (v4 || v6) && entry.vrfName.stringValue() == L3::DEFAULT_NS;
}

}  // namespace

LfibIpLookupSm::LfibIpLookupSm(Ptr<const LfibStatus> lfib, const Ptr<const LfibTrackingStatus>& tracking,
                               Ptr<LfibIpLookupStatus> output, const Ptr<Zok::TaskScheduler>& scheduler)
    : LfibRouteReviewSm(std::move(lfib), *tracking, scheduler, "LfibIpLookupSm"), output_(std::move(output)) {
  // Without this, a via that comes after its via set, or changes its VRF, would go unnoticed.
  watchVias<LfibStatus::ipLookupViaAttr>();
}

void LfibIpLookupSm::review(const RouteKey& route, std::span<const LfibViaKey> vias) {
  TRACE_HANDLER(route);
  std::vector<LfibIpLookupStatusLabelVrfAf> now;
  for (const LfibViaKey& key : vias) {
    const LfibIpLookupVia* via = LfibStatus::ipLookupViaAttr::read(lfib(), key);
    // Null for a via of another kind or one still to come.
    if (!via) continue;
    LfibIpLookupStatusLabelVrfAf entry{route.label, via->vrfName, via->payloadType};
    if (!isKnown(entry.payloadType))
      TRACE_AT(1, "Unexpected payload type: {}, label {}", entry.payloadType, route);
    else if (!isExplicitNull(entry))
      now.push_back(std::move(entry));
  }
  // When label 100 moves from VRF a to b, `now` has only b, so a is deleted here before b is added
  // below.
  for (const auto& entry : written_->values(route)) {
    if (std::ranges::count(now, entry)) continue;
    written_->linkDel(route, entry);
    output_->labelVrfAfDel(entry);
  }
  for (const auto& entry : now) {
    written_->linkIs(route, entry);
    output_->labelVrfAfIs(entry);
  }
}

}  // namespace Mpls
