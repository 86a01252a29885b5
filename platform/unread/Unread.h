#pragma once
#include "platform/kiv/Entity.h"

// Entities that agents share but whose contents nobody here reads or writes: that they exist is all there is to know.
// One that gets a reader or a writer gets its attributes, and a header in the folder of the data's owner.

namespace Evpn {
class MplsConfig final : public Kiv::Entity {};
}  // namespace Evpn

namespace Ldp::LdpMemtab {
class LdpLabelBindingTable final : public Kiv::Entity {};
}  // namespace Ldp::LdpMemtab

namespace Mpls {
class Status final : public Kiv::Entity {};
class VrfQosMapConfig final : public Kiv::Entity {};
class VrfQosMapHwStatus final : public Kiv::Entity {};
}  // namespace Mpls

namespace Mpls::Api {
class LabelManagerStatus final : public Kiv::Entity {};
}  // namespace Mpls::Api

namespace Stage {
class ProgressDir final : public Kiv::Entity {};
class CompletionStatusDir final : public Kiv::Entity {};
class AgentConfig final : public Kiv::Entity {};
}  // namespace Stage
