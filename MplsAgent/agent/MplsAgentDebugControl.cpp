#include "platform/kiv/TypeRegistry.h"
#include "platform/trace/RlDebugControl.h"

namespace MplsAgent {

// The agent never creates an MplsAgentDebugControl; the host may, by its type name.
class MplsAgentDebugControl final : public KivRinglog::RlDebugControl {};

}  // namespace MplsAgent

KIV_TYPE(MplsAgent::MplsAgentDebugControl)
