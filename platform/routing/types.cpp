#include "platform/kiv/TypeRegistry.h"
#include "platform/routing/HardwareRouteStatus.h"
#include "platform/routing/MvpnIntfStatus.h"
#include "platform/routing/NexthopGroupStatus.h"
#include "platform/routing/VrfIdMap.h"

KIV_TYPE(NexthopGroup::EntryStatus)
KIV_TYPE(Routing::Hardware::RouteStatus)
KIV_TYPE(Routing::Multicast::MvpnIntfStatus)
KIV_TYPE(Vrf::VrfIdMap::Status)
