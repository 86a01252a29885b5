/*
 * Registers the three tables between client and resolver with Kiv: requests, answers and vias.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/resolver/NexthopConfig.h"
#include "platform/resolver/NexthopResolverForwardingStatus.h"
#include "platform/resolver/NexthopStatus.h"

KIV_TYPE(Routing::NexthopConfig)
KIV_TYPE(Routing::NexthopStatus)
KIV_TYPE(Routing::NexthopResolverForwardingStatus)
