#include "platform/host/StagesHelper.h"
#include "platform/host/Startup.h"
#include "platform/kiv/TypeRegistry.h"

KIV_TYPE(::Agent::StartupStatus)
KIV_TYPE(Stage::AgentConfig)
KIV_TYPE(Stage::AgentStatus)
KIV_TYPE(Stage::CompletionStatusDir)
KIV_TYPE(Stage::ProgressDir)
