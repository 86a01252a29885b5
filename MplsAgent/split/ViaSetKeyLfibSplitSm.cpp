/*
 * Assigns each via set of the LFIB to one split, judged by the combination of its via types. A
 * changed via set is handled at once, while a change of the MPLS routing setting queues a walk
 * over all of them in viaSets_. Both ways end in handleViaSet(), which reads the current setting
 * and via set again.
 */
#include "MplsAgent/split/ViaSetKeyLfibSplitSm.h"

#include <charconv>

#include "platform/trace/Trace.h"

namespace MplsAgent {
namespace {

TRACE_MODULE("ViaSetKeyLfibSplitSm", Trace::HandlerName::brief);

std::string hexadecimal(uint32_t number) {
  // Eight digits are enough for 32 bits, and no terminator is needed because the string is built
  // from both ends: 255 gives "ff".
  char digits[8];
  return {digits, std::to_chars(digits, std::end(digits), number, 16).ptr};
}

// The argument has a bit for each via type, as LfibViaSet::viaTypeBitField() gives it.
LfibSplitType splitOf(uint32_t viaTypes) {
  using enum Mpls::LfibViaType;
  // Types numbered 1 and 3 would give 2 | 8 = 10. A case matches only that exact combination, so a
  // further type in the via set leads to the default.
  constexpr auto only = [](auto... type) { return ((1u << static_cast<uint32_t>(type)) | ... | 0u); };
  switch (viaTypes) {
    case only():
    case only(mpls):
    case only(mpls, ipLookup):
    case only(mpls, multicastIpLookup):
    case only(mpls9):
    case only(extFec):
    case only(reservedIpLookup):
      return LfibSplitType::transit;
    // A lookup type alone means decapsulation, but together with mpls it has matched a transit
    // case above.
    case only(ipLookup):
    case only(multicastIpLookup):
    case only(vlan):
    case only(evpnVlanAware):
    case only(evpnVlanFlood):
    case only(evpnVlanAwareFlood):
      return LfibSplitType::decap;
    case only(pw):
    case only(pw13):
    case only(pw14):
    case only(pw15):
      return LfibSplitType::pseudowire;
    case only(evpnEthernetSegmentFilter):
      return LfibSplitType::evpnEthernetSegmentFilter;
    default:
      TRACE_AT(1, "Unhandled via type combination {}", hexadecimal(viaTypes));
      return LfibSplitType::unknownLfib;
  }
}

}  // namespace

ViaSetKeyLfibSplitSm::ViaSetKeyLfibSplitSm(Ptr<const Mpls::LfibStatus> lfib, Ptr<const Mpls::Config> mplsConfig,
                                           Ptr<LfibViaSetKeyLfibSplitInfoColl> output,
                                           Ptr<Zok::TaskScheduler> scheduler)
    : lfib_(std::move(lfib)),
      mplsConfig_(std::move(mplsConfig)),
      output_(std::move(output)),
      viaSets_(this, std::move(scheduler), "ViaSetKeyLfibSplitSm") {
  watch<Mpls::LfibStatus::viaSetAttr>(lfib_, [this](const Mpls::LfibViaSetKey& key) { handleViaSet(key); });
  watch<Mpls::Config::mplsRoutingAttr>(mplsConfig_, [this] { handleMplsRouting(); });
}

void ViaSetKeyLfibSplitSm::handleMplsRouting() {
  TRACE_HANDLER();
  // The output may have keys whose via sets are gone, and the LFIB may have via sets that are not
  // in the output yet, so both are walked.
  viaSets_.addOnce(output_->viaSetKey(), [this](const Mpls::LfibViaSetKey& key) { handleViaSet(key); });
  viaSets_.addOnce(lfib_->viaSet(), [this](const Mpls::LfibViaSet& viaSet) { handleViaSet(viaSet.key()); });
}

void ViaSetKeyLfibSplitSm::handleViaSet(const Mpls::LfibViaSetKey& key) {
  TRACE_HANDLER(key);
  const bool routes = mplsConfig_->mplsRouting();
  // With MPLS routing off, each via set is treated as if it were absent and gets unknownLfib.
  const Mpls::LfibViaSet* viaSet = routes ? Mpls::LfibStatus::viaSetAttr::read(*lfib_, key) : nullptr;
  output_->lfibSplitIs(key, viaSet ? splitOf(viaSet->viaTypeBitField()) : LfibSplitType::unknownLfib);
}

}  // namespace MplsAgent
