/*
 * Enters the routing entities in the type registry, under the names by which agents ask for them
 * when they mount a path. NameToIdMap is not among them: ReverseMapper fills it from the status.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/routing/HardwareRouteStatus.h"
#include "platform/routing/HardwareStatus.h"
#include "platform/routing/L3Config.h"
#include "platform/routing/MvpnIntfStatus.h"
#include "platform/routing/NexthopGroupStatus.h"
#include "platform/routing/ProtocolAgentModelStatus.h"
#include "platform/routing/RoutingConfig.h"
#include "platform/routing/VrfIdMap.h"

KIV_TYPE(L3::Config)
KIV_TYPE(L3::ProtocolAgentModelStatus)
KIV_TYPE(NexthopGroup::EntryStatus)
KIV_TYPE(Routing::Config)
KIV_TYPE(Routing6::Config)
KIV_TYPE(Routing::Hardware::Status)
KIV_TYPE(Routing::Hardware::RouteStatus)
KIV_TYPE(Routing::Multicast::MvpnIntfStatus)
KIV_TYPE(Vrf::VrfIdMap::Status)
