/*
 * Registers the entity types of Unread.h, which have no attributes of their own, with the type
 * registry.
 */
#include "platform/kiv/TypeRegistry.h"
#include "platform/unread/Unread.h"

KIV_TYPE(Evpn::MplsConfig)
KIV_TYPE(Ldp::LdpMemtab::LdpLabelBindingTable)
KIV_TYPE(Mpls::Api::LabelManagerStatus)
KIV_TYPE(Mpls::Status)
KIV_TYPE(Mpls::VrfQosMapConfig)
KIV_TYPE(Mpls::VrfQosMapHwStatus)
KIV_TYPE(Stage::AgentConfig)
KIV_TYPE(Stage::CompletionStatusDir)
KIV_TYPE(Stage::ProgressDir)
