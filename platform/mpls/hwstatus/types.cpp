/*
 * Registers the programming status of an LFIB with Kiv's type registry.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/hwstatus/LfibHwStatus.h"

KIV_TYPE(Mpls::LfibHwStatus)
