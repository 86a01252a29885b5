/*
 * Registers entity types that agents mount by name. Evpn::MplsConfig and LdpLabelBindingTable have
 * no attributes here, but their paths still need a type to mount.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/routing/ProtocolAgentModelStatus.h"
#include "platform/status/L3Config.h"
#include "platform/status/RoutingConfig.h"
#include "platform/status/RoutingHardwareStatus.h"
#include "platform/status/SrTePolicyStatus.h"
#include "platform/status/Unread.h"

KIV_TYPE(L3::Config)
KIV_TYPE(Routing::Config)
KIV_TYPE(Routing::Hardware::Status)
KIV_TYPE(Routing6::Config)
KIV_TYPE(SrTePolicy::Status)

KIV_TYPE(Evpn::MplsConfig)
KIV_TYPE(L3::ProtocolAgentModelStatus)
KIV_TYPE(Ldp::LdpMemtab::LdpLabelBindingTable)
