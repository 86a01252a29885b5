/*
 * Keeps the imported label tables of LDP and the two kinds of BGP, and the machines that work on
 * them, in step with a given status. lfibGenSmSetup() can be called again after a change: update()
 * drops what is off and hands back an import when a new one has to be set up. tables() then looks
 * a protocol's tables up, with those of the IGPs taken from the status itself.
 */
#include "MplsAgent/agent/LabelProtocols.h"

#include "MplsAgent/sources/BgpMplsLibSmManager.h"
#include "MplsAgent/sources/LdpMplsLibSmManager.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("Mpls");

bool ProtocolStatus::isOn(LabelProtocol protocol) const {
  if (!mplsEnabled) return false;
  switch (protocol) {
    case LabelProtocol::ldp:
      return ldpEnabled;
    case LabelProtocol::bgpLu:
      return true;
    case LabelProtocol::bgpLs:
      return bgpEnabled && toggleBgpLsProducerBgpEpeEnabled();
    // Listed without a default, so that a compiler can warn when a new protocol is left out; these
    // are on when the status has tables for them.
    case LabelProtocol::none:
    case LabelProtocol::isisV4:
    case LabelProtocol::isisV6:
    case LabelProtocol::isisProxy:
    case LabelProtocol::ospfV4:
    case LabelProtocol::ospfProxy:
      break;
  }
  return igps.contains(protocol);
}

void LabelProtocols::lfibGenSmSetup(const ProtocolStatus& status) {
  TRACE_HANDLER();
  if (Import* ldp = update(LabelProtocol::ldp, status)) {
    TRACE_DECISION("Set up LDP LIB SM");
    ldp->machines.run<LdpMplsLibSmManager>(ctx_->ldpStatusColl, ldp->tables.bindings,
                                           ctx_->ldpCommonLibLabelBindingTable, ctx_->ldpImportBacklog->scheduler());
  }
  if (!status.isOn(LabelProtocol::bgpLs)) TRACE_DECISION("Tear down BGP Link State LIB SM");
  if (Import* bgpLs = update(LabelProtocol::bgpLs, status)) {
    TRACE_DECISION("Set up BGP Link State LIB SM");
    bgpLs->tables.prefixViaSetIndexInfo = ctx_->bgpLsPrefixViaSetIndexInfo;
    bgpLs->tables.l3ViaSetInfo = ctx_->bgpLsL3ViaSetInfo;
    bgpLs->machines.run<BgpLsMplsLibSmManager>(ctx_->bgpLsCommonLibLabelBindingTable, bgpLs->tables.bindings.local,
                                               bgpLs->tables.bindings.peers, ctx_->scheduler);
  }
  if (Import* bgpLu = update(LabelProtocol::bgpLu, status)) {
    TRACE_DECISION("Set up BGP LU LIB SM");
    bgpLu->tables.prefixViaSetIndexInfo = ctx_->bgpLuPrefixViaSetIndexInfo;
    bgpLu->tables.l3ViaSetInfo = ctx_->bgpLuL3ViaSetInfo;
    bgpLu->machines.run<BgpLuMplsLibSmManager>(bgpLu->tables.bindings, ctx_->bgpLuCommonLibLabelBindingTable,
                                               ctx_->bgpLuPeerCommonLibLabelBindingTable, ctx_->scheduler);
  }
}

// Null means there is nothing to set up: either the protocol is off, and its import is gone along
// with its machines, or it was on already. Off and on again between two calls therefore leaves the
// import as it was.
LabelProtocols::Import* LabelProtocols::update(LabelProtocol protocol, const ProtocolStatus& status) {
  if (!status.isOn(protocol)) {
    imports_.erase(protocol);
    return nullptr;
  }
  const auto [at, isNew] = imports_.try_emplace(protocol);
  return isNew ? &at->second : nullptr;
}

const ProtocolTables& LabelProtocols::tables(LabelProtocol protocol, const ProtocolStatus& status) const {
  const auto at = imports_.find(protocol);
  // Without an import the status must hold the protocol, so ask just for one that is on.
  return at != imports_.end() ? at->second.tables : status.igps.at(protocol);
}

}  // namespace MplsAgent
