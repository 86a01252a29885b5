#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/bindings/IntfIpToRouterIdMappingTable.h"
#include "platform/mpls/bindings/LabelBindingTable.h"

namespace MplsAgent {

// The label bindings of one protocol, of this router and of its peers, in the agent's own memory. All label sources
// that use the protocol read the same tables.
struct LabelBindings {
  // Tables that are still to be filled.
  static LabelBindings empty() {
    return {Lumo::make<Mpls::LabelBindingTable>(), Lumo::make<Mpls::LabelBindingTableColl>(),
            Lumo::make<Mpls::IntfIpToRouterIdMappingTable>()};
  }
  bool operator==(const LabelBindings&) const = default;

  Ptr<Mpls::LabelBindingTable> local;
  Ptr<Mpls::LabelBindingTableColl> peers;
  // Which peer is behind a next hop. An IGP makes this table itself: it is null until then, and may be replaced later.
  Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToId;
};

}  // namespace MplsAgent
