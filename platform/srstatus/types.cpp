/*
 * Registers both segment-routing entities, which agents mount by type name.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/srstatus/Status.h"

KIV_TYPE(Memtab::SegmentRouting::ProtectedSegment)
KIV_TYPE(Memtab::SegmentRouting::Status)
