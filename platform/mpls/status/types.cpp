/*
 * Registers the agent's three top-level status entities as types.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/status/ApiStatus.h"
#include "platform/mpls/status/Status.h"

KIV_TYPE(Mpls::MplsAgentRuntimeStatus)
KIV_TYPE(Mpls::LfibInfo)
KIV_TYPE(Mpls::Api::Status)
