#pragma once
#include "platform/zonet/MplsLabelStack.h"

namespace Mpls {

// The labels that a router binds to a FEC; nearly always one.
using MplsDynamicLabelStack = Zonet::DynamicMplsLabelStack;

}  // namespace Mpls
