/*
 * Carries the MPLS settings from the configuration to the published routing info, and limits three
 * of them by what the hardware reports: the lookup count, the pair of termination modes and the
 * popping of entropy labels. The constructor ties each configured attribute to a handler, and ties
 * those three handlers to their capability as well. Handlers keep no state between calls, so
 * repeating one does no harm. handleInitialized() runs them all once, which covers whatever was
 * set before the machine existed.
 */
#include "MplsAgent/staticconfig/MplsGlobalConfigSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("MplsGlobalConfigSm");

using Mpls::Config;
using Mpls::Hardware::Capability;

MplsGlobalConfigSm::MplsGlobalConfigSm(Ptr<const Config> mplsConfig, Ptr<const Capability> hwCapability,
                                       Ptr<Mpls::RoutingInfo> mplsRoutingInfo)
    : mplsConfig_(std::move(mplsConfig)),
      hwCapability_(std::move(hwCapability)),
      mplsRoutingInfo_(std::move(mplsRoutingInfo)) {
  watch<Config::mplsRoutingAttr>(mplsConfig_, [this] { handleMplsRouting(); });
  watch<Config::mplsRoutingDisabledIntfAttr>(
      mplsConfig_, [this](const Zonet::IntfId& intf) { handleMplsRoutingDisabledIntf(intf); });
  watch<Config::mplsLookupLabelCountAttr>(mplsConfig_, [this] { handleMplsLookupLabelCount(); });
  watch<Config::mplsLookupFallbackIpAttr>(mplsConfig_, [this] { handleMplsLookupFallbackIp(); });
  watch<Config::entropyLabelPopAttr>(mplsConfig_, [this] { handleEntropyLabelPop(); });
  watch<Config::labelTerminationModeAttr>(mplsConfig_, [this] { handleTerminationMode(); });
  watch<Config::labelEncapsulationModeAttr>(mplsConfig_, [this] { handleEncapsulationMode(); });
  watch<Config::labelPhpModeAttr>(mplsConfig_, [this] { handleLabelPhpMode(); });
  // A capability can change while the configuration stays the same, so the configured value is
  // weighed again here. A count that was refused earlier is published once the maximum allows it.
  watch<Capability::mplsLookupLabelMaxCountAttr>(hwCapability_, [this] { handleMplsLookupLabelCount(); });
  watch<Capability::mplsEntropyLabelSupportedAttr>(hwCapability_, [this] { handleEntropyLabelPop(); });
  watch<Capability::mplsTerminationModesMayDifferAttr>(hwCapability_, [this] { handleTerminationMode(); });
}

void MplsGlobalConfigSm::handleInitialized() {
  handleMplsRouting();
  handleMplsLookupLabelCount();
  handleMplsLookupFallbackIp();
  handleTerminationMode();
  handleEncapsulationMode();
  handleLabelPhpMode();
  handleEntropyLabelPop();
  // The first walk covers interfaces that are already published, perhaps by an earlier machine,
  // and removes those that are no longer configured as disabled. The second adds the configured
  // ones. Without the first, an interface whose entry was deleted between two machines would stay
  // disabled.
  for (const Zonet::IntfId& left : mplsRoutingInfo_->mplsRoutingDisabledIntf()) handleMplsRoutingDisabledIntf(left);
  for (const auto& configured : mplsConfig_->mplsRoutingDisabledIntf()) handleMplsRoutingDisabledIntf(configured.k);
}

void MplsGlobalConfigSm::handleMplsRouting() {
  TRACE_HANDLER();
  mplsRoutingInfo_->mplsRoutingIs(mplsConfig_->mplsRouting());
}

// A count that the hardware can't look up is replaced by 1, not by the hardware's maximum.
void MplsGlobalConfigSm::handleMplsLookupLabelCount() {
  TRACE_HANDLER();
  const uint32_t count = mplsConfig_->mplsLookupLabelCount(), max = hwCapability_->mplsLookupLabelMaxCount();
  TRACE_DECISION("mplsLookupLabelCount={} mplsLookupLabelMaxCount={}", count, max);
  // With a maximum of 2, a count of 2 is kept, while 0 and 3 both become 1. With a maximum of 0 no
  // count passes, and the result is still 1.
  mplsRoutingInfo_->mplsLookupLabelCountIs(count >= 1 && count <= max ? count : 1);
}

void MplsGlobalConfigSm::handleMplsLookupFallbackIp() {
  TRACE_HANDLER();
  mplsRoutingInfo_->mplsLookupFallbackIpIs(mplsConfig_->mplsLookupFallbackIp());
}

void MplsGlobalConfigSm::handleTerminationMode() {
  TRACE_HANDLER();
  // Both modes are written whichever input has changed, since a new value of one, or of the
  // capability, can alter what is published for the other.
  mplsRoutingInfo_->labelTerminationTtlModeIs(terminationMode().ttlMode);
  mplsRoutingInfo_->labelTerminationDscpModeIs(terminationMode().dscpMode);
}

// The modes for TTL and DSCP may differ only if the hardware supports that and the TTL mode is not uniform. Otherwise
// both modes become pipe.
Mpls::LabelPopMode MplsGlobalConfigSm::terminationMode() const {
  const Mpls::LabelPopMode wanted = mplsConfig_->labelTerminationMode();
  // Equal modes pass before the hardware is asked, so uniform for both survives even where modes
  // may not differ.
  if (wanted.ttlMode == wanted.dscpMode) return wanted;
  // TTL uniform with DSCP pipe becomes pipe for both on any hardware. TTL pipe with DSCP uniform
  // is kept if the hardware lets modes differ, and otherwise becomes pipe for both too.
  if (wanted.ttlMode == Mpls::TtlMode::uniform || !hwCapability_->mplsTerminationModesMayDiffer())
    return {Mpls::TtlMode::pipe, Mpls::TtlMode::pipe};
  return wanted;
}

// The version is written last: readers wait for its change, and then find the four other values complete.
void MplsGlobalConfigSm::handleEncapsulationMode() {
  TRACE_HANDLER();
  const Mpls::LabelEncapsulationMode& mode = mplsConfig_->labelEncapsulationMode();
  TRACE_DECISION("ttlValue:{} ttlMode:{} expValue:{} expMode:{}", mode.ttlValue, mode.ttlMode, mode.expValue,
                 mode.expMode);
  mplsRoutingInfo_->labelEncapsulationTtlModeIs(mode.ttlMode);
  mplsRoutingInfo_->labelEncapsulationExpModeIs(mode.expMode);
  mplsRoutingInfo_->labelEncapsulationTtlValueIs(mode.ttlValue);
  mplsRoutingInfo_->labelEncapsulationExpValueIs(mode.expValue);
  mplsRoutingInfo_->labelEncapsulationModeVersionIs(mode.modeVersion);
}

// Unlike the termination modes, this pair is published as configured, even when its two modes
// differ.
void MplsGlobalConfigSm::handleLabelPhpMode() {
  TRACE_HANDLER();
  mplsRoutingInfo_->labelPhpTtlModeIs(mplsConfig_->labelPhpMode().ttlMode);
  mplsRoutingInfo_->labelPhpDscpModeIs(mplsConfig_->labelPhpMode().dscpMode);
}

void MplsGlobalConfigSm::handleEntropyLabelPop() {
  TRACE_HANDLER();
  const bool wanted = mplsConfig_->entropyLabelPop(), supported = hwCapability_->mplsEntropyLabelSupported();
  TRACE_DECISION("entropyLabelPop={} mplsEntropyLabelSupported={}", wanted, supported);
  // The configured wish is left untouched when support is lacking, so the setting turns on by
  // itself once the capability appears.
  mplsRoutingInfo_->entropyLabelPopIs(wanted && supported);
}

void MplsGlobalConfigSm::handleMplsRoutingDisabledIntf(const Zonet::IntfId& intf) {
  TRACE_HANDLER(intf);
  // An entry configured as false and an entry that is absent have the same effect: the interface
  // is taken out of the published set.
  if (mplsConfig_->mplsRoutingDisabledIntf(intf))
    mplsRoutingInfo_->mplsRoutingDisabledIntfIs(intf);
  else
    mplsRoutingInfo_->mplsRoutingDisabledIntfDel(intf);
}

}  // namespace MplsAgent
