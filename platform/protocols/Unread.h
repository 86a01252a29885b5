#pragma once
#include "platform/kiv/Entity.h"

// Entities that agents share but whose contents nobody here reads or writes: that they exist is all there is to know.
// One that gets a reader or a writer gets its attributes, and a header of its own.

namespace Evpn {
class MplsConfig final : public Kiv::Entity {};
}  // namespace Evpn

namespace Ldp::LdpMemtab {
class LdpLabelBindingTable final : public Kiv::Entity {};
}  // namespace Ldp::LdpMemtab
