#include "MplsAgent/split/LfibSplitMembershipSm.h"

namespace MplsAgent {

template <>
Trace::Module RouteKeyLfibSplitSm::traceModule("RouteKeyLfibSplitSm", Trace::HandlerName::brief);
template <>
Trace::Module ViaKeyLfibSplitSm::traceModule("ViaKeyLfibSplitSm", Trace::HandlerName::brief);

}  // namespace MplsAgent
