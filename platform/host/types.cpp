#include "platform/host/StagesHelper.h"
#include "platform/host/Startup.h"
#include "platform/kiv/TypeRegistry.h"

KIV_TYPE(::Agent::StartupStatus)
KIV_TYPE(Stage::AgentStatus)
