/*
 * Registers LfibStatus, so that Kiv::createEntity() can make one from its type name.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/lfib/LfibStatus.h"

KIV_TYPE(Mpls::LfibStatus)
