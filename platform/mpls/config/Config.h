#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/TtlMode.h"
#include "platform/zonet/IntfId.h"

// The MPLS settings of the device. `Config` has what the operator wants, `Hardware::Capability` what the hardware can
// do. MplsGlobalConfigSm writes the settings that follow from both into `RoutingInfo`, for this agent and all others.

namespace Mpls {

// What becomes of the TTL and the DSCP of a packet whose label is taken off.
struct LabelPopMode {
  TtlMode ttlMode = TtlMode::none;
  TtlMode dscpMode = TtlMode::none;
  KIV_FIELDS(Mpls::LabelPopMode, ttlMode, dscpMode)
};

// The TTL and EXP bits of a label that is put on.
struct LabelEncapsulationMode {
  TtlMode ttlMode = TtlMode::none;
  TtlMode expMode = TtlMode::none;
  uint32_t ttlValue = 0;
  uint32_t expValue = 0;
  uint32_t modeVersion = 0;
  KIV_FIELDS(Mpls::LabelEncapsulationMode, ttlMode, expMode, ttlValue, expValue, modeVersion)
};

// "routing/mpls/config"
class Config final : public Kiv::Entity {
  KIV_VALUE(bool, mplsRouting)
  KIV_VALUE(bool, nexthopResolutionAllowDefaultRoute)
  // Static routes may point to adjacencies of the FIB instead of listing their next hops.
  KIV_VALUE(bool, optimizeStaticRoutes)
  KIV_VALUE(bool, mplsLookupFallbackIp)
  KIV_VALUE(bool, entropyLabelPop)
  KIV_VALUE(uint32_t, mplsLookupLabelCount)
  // A TI-LFA repair path uses one label less than the hardware can push, so that a service label fits beneath.
  KIV_VALUE(bool, reserveServiceLabel)
  // Where the hardware allows it, the tunnels and the label routes of segment routing point to adjacencies of the FIB
  // instead of listing their vias.
  KIV_VALUE(bool, optimizeSrTunnels, true)
  KIV_VALUE(bool, optimizeLfibRoutes, true)
  // The label of a proxy segment is popped when no next hop has a label for the segment.
  KIV_VALUE(bool, srProxySegDefaultPop)
  // True: MPLS is off on the interface.
  KIV_MAP(Zonet::IntfId, bool, mplsRoutingDisabledIntf)
  // labelPhpMode holds where this router is the penultimate hop of a path, labelTerminationMode where it is the last.
  KIV_VALUE(LabelPopMode, labelPhpMode)
  KIV_VALUE(LabelPopMode, labelTerminationMode)
  KIV_VALUE(LabelEncapsulationMode, labelEncapsulationMode)
};

namespace Hardware {

// "routing/hardware/mpls/capability"
class Capability final : public Kiv::Entity {
  // The driver must be told the VLAN of each label whose path ends at this router.
  KIV_VALUE(bool, mplsDmaLabelToVlanMappingRequired)
  KIV_VALUE(bool, mplsEntropyLabelSupported)
  KIV_VALUE(uint32_t, mplsLookupLabelMaxCount)
  // labelTerminationMode may treat the TTL differently from the DSCP.
  KIV_VALUE(bool, mplsTerminationModesMayDiffer)
};

}  // namespace Hardware

// "routing/mpls/routingInfo/status"
class RoutingInfo final : public Kiv::Entity {
  KIV_VALUE(bool, mplsRouting)
  KIV_VALUE(bool, mplsLookupFallbackIp)
  KIV_VALUE(bool, entropyLabelPop)
  KIV_VALUE(uint32_t, mplsLookupLabelCount, 1)
  KIV_SET(Zonet::IntfId, mplsRoutingDisabledIntf)
  KIV_VALUE(TtlMode, labelPhpTtlMode, TtlMode::none)
  KIV_VALUE(TtlMode, labelPhpDscpMode, TtlMode::none)
  KIV_VALUE(TtlMode, labelTerminationTtlMode, TtlMode::none)
  KIV_VALUE(TtlMode, labelTerminationDscpMode, TtlMode::none)
  KIV_VALUE(TtlMode, labelEncapsulationTtlMode, TtlMode::none)
  KIV_VALUE(TtlMode, labelEncapsulationExpMode, TtlMode::none)
  KIV_VALUE(uint32_t, labelEncapsulationTtlValue)
  KIV_VALUE(uint32_t, labelEncapsulationExpValue)
  // Written after the four other labelEncapsulation values: a reader that waits for its change finds them consistent.
  KIV_VALUE(uint32_t, labelEncapsulationModeVersion)
};

}  // namespace Mpls
