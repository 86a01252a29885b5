/*
 * Registers the LFIB in its configured form with Kiv's type registry.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/corelfib/LfibCorestoreStatus.h"

KIV_TYPE(Mpls::LfibCorestoreStatus)
