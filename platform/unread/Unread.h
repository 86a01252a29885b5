#pragma once
#include "platform/kiv/Entity.h"

// Entities that agents share, but whose contents no code in this repository reads or writes. They are declared only so
// that they can be mounted. When one gets a reader or a writer, give it its attributes, and a header in the folder of
// the data's owner.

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
