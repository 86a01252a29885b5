/*
 * Registers the two via set entities with Kiv's type registry.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/viaset/L3ViaSetInfo.h"

KIV_TYPE(Mpls::L3ViaSetInfo)
KIV_TYPE(Mpls::PrefixViaSetIndexInfo)
