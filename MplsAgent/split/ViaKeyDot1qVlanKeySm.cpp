/*
 * Mirrors in output_ which VLAN tag mapping each VLAN-aware via names. An event on a via checks
 * its former links and then the mapping it names now, each against the LFIB, so that a stale link
 * goes and the current one is set.
 */
#include "MplsAgent/split/ViaKeyDot1qVlanKeySm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::LfibDot1qTagToVlanKey;
using Mpls::LfibStatus;
using Mpls::LfibViaKey;

TRACE_MODULE("ViaKeyDot1qVlanKeySm", Trace::HandlerName::brief);

LfibDot1qTagToVlanKey lfibStatusDot1qTagToVlanKey(const LfibStatus& lfib, const LfibViaKey& via) {
  // The two VLAN-aware types lie in separate tables, so the type picks the one to read.
  if (via.viaType == Mpls::LfibViaType::evpnVlanAware) return lfib.evpnVlanAwareVia(via).dot1qTagToVlanKey;
  if (via.viaType == Mpls::LfibViaType::evpnVlanAwareFlood) return lfib.evpnVlanAwareFloodVia(via).dot1qTagToVlanKey;
  return {};
}

ViaKeyDot1qVlanKeySm::ViaKeyDot1qVlanKeySm(Ptr<const LfibStatus> lfib, Ptr<LfibViaKeyDot1qVlanKeyInfoColl> output)
    : lfib_(std::move(lfib)), output_(std::move(output)) {
  vlanAwareViaTables(
      [this]<class Table>() { watch<Table>(lfib_, [this](const LfibViaKey& via) { processVia(via); }); });
}

void ViaKeyDot1qVlanKeySm::handleInitialized() {
  TRACE_HANDLER();
  // Old links are checked first, since a via that has left the LFIB is not met in the tables
  // below.
  for (const auto& [via, key] : output_->links()) processViaKeyDot1qVlanKey(via, key);
  vlanAwareViaTables([this]<class Table>() {
    for (const auto& via : Table::of(*lfib_)) processVia(via.key());
  });
}

void ViaKeyDot1qVlanKeySm::processVia(const LfibViaKey& via) {
  TRACE_HANDLER(via);
  // If a via changes from mapping 5 to 7, this loop deletes the link to 5, and the call after it
  // adds 7.
  for (const LfibDot1qTagToVlanKey former : output_->values(via)) processViaKeyDot1qVlanKey(via, former);
  processViaKeyDot1qVlanKey(via, lfibStatusDot1qTagToVlanKey(*lfib_, via));
}

void ViaKeyDot1qVlanKeySm::processViaKeyDot1qVlanKey(const LfibViaKey& via, LfibDot1qTagToVlanKey key) {
  TRACE_HANDLER(via, key.value);
  // An absent via yields an empty key, which would equal an empty argument, so the first test
  // keeps empty keys out of the output.
  if (key && key == lfibStatusDot1qTagToVlanKey(*lfib_, via)) {
    TRACE_DECISION("Add");
    output_->linkIs(via, key);
  } else {
    TRACE_DECISION("Delete");
    output_->linkDel(via, key);
  }
}

}  // namespace MplsAgent
