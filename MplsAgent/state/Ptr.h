#pragma once
#include "platform/lumo/Ptr.h"

namespace MplsAgent {

using Lumo::Ptr;

}  // namespace MplsAgent
