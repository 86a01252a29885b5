/*
 * Registers the shared table of label bindings with Kiv's type registry.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"

KIV_TYPE(CommonLibMemtab::LabelBindingTable)
