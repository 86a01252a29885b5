#include "platform/kiv/TypeRegistry.h"
#include "platform/protocols/FlexAlgoConfig.h"
#include "platform/protocols/LdpStatusColl.h"

KIV_TYPE(FlexAlgo::Config)
KIV_TYPE(Ldp::LdpStatusColl)
