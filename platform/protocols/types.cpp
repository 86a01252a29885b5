#include "platform/kiv/TypeRegistry.h"
#include "platform/protocols/LdpStatusColl.h"

KIV_TYPE(Ldp::LdpStatusColl)
