#pragma once
#include "platform/mpls/bindings/FecLabelSet.h"
#include "platform/mpls/types/RouterId.h"

// Who takes which label for which FEC, as one label protocol says.
//
// The protocol's agent publishes its bindings in shared memory. A CommonLibConsumerSm (platform/mpls/commonlib/) copies
// them into these tables: the labels that this router gives out into the local table, those that its peers gave it into
// one table for each peer. The machines of the label source watch them here and react FEC by FEC. One watch on the
// LabelBindingTableColl hears the changes of all peers' labels.
//
// A binding appears empty and is filled afterwards; a changed label changes the set in place.

namespace Mpls {

// The bindings of one router. The local table carries the empty router id.
class LabelBindingTable final : public Kiv::Entity {
 public:
  explicit LabelBindingTable(const RouterId& routerId = {}) : routerId_(routerId) {}

  KIV_KEY(RouterId, routerId)
  KIV_ENTRIES(FecLabelSet, binding)
  // True: the protocol's filters keep the FEC out of label forwarding, whatever its binding says.
  KIV_MAP(FwdEqvClass, bool, filteredFec)
};

// The tables of all peers.
class LabelBindingTableColl final : public Kiv::Entity {
  KIV_ENTRIES(LabelBindingTable, bindingTable)

 public:
  // Null when the peer has no binding for the FEC.
  Kiv::Ptr<const FecLabelSet> binding(const RouterId& peer, const FwdEqvClass& fec) const {
    const auto table = bindingTable(peer);
    return table ? table->binding(fec) : nullptr;
  }
};

}  // namespace Mpls
