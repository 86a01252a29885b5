/*
 * Registers the segment routing status under its C++ type name.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/sr/Status.h"

KIV_TYPE(Mpls::SegmentRouting::Status)
