/*
 * Keeps the router table in step with LDP's mapping, one address at a time. Start-up and notices
 * share handleIntfIpToLdpIdMapping(), which looks up the present value and then sets or deletes
 * the entry, so handling an address twice gives the same result.
 */
#include "MplsAgent/sources/LdpMplsLibSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Zonet::IpGenAddr;

TRACE_MODULE("LdpMplsLibSm");

LdpMplsLibSm::LdpMplsLibSm(Ptr<const Ldp::LdpIdIntfIpMappingTable> intfIpToLdpIdMappingTable,
                           Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToRouterIdMappingTable)
    : intfIpToLdpIdMappingTable_(std::move(intfIpToLdpIdMappingTable)),
      intfIpToRouterIdMappingTable_(std::move(intfIpToRouterIdMappingTable)) {
  watch<Ldp::LdpIdIntfIpMappingTable::intfIpToLdpIdAttr>(
      intfIpToLdpIdMappingTable_, [this](const IpGenAddr& address) { handleIntfIpToLdpIdMapping(address); });
}

void LdpMplsLibSm::handleInitialized() {
  // These addresses may come from an earlier import. Those that LDP's table lacks are deleted, and
  // the others are set to their present value without being removed in between.
  for (const auto& known : intfIpToRouterIdMappingTable_->intfIpToId()) handleIntfIpToLdpIdMapping(known.k);
  for (const auto& mapping : intfIpToLdpIdMappingTable_->intfIpToLdpId()) handleIntfIpToLdpIdMapping(mapping.k);
}

void LdpMplsLibSm::handleIntfIpToLdpIdMapping(const IpGenAddr& address) {
  TRACE_HANDLER(address);
  const Ldp::LdpIdentifier ldpId = intfIpToLdpIdMappingTable_->intfIpToLdpId(address);
  if (ldpId) {
    TRACE_DECISION("   Adding {} {}", address, ldpId);
    intfIpToRouterIdMappingTable_->intfIpToIdIs(address, {.rtrIdValue = ldpId.lsrId, .lblSpaceValue = ldpId.lblSpace});
  } else {
    TRACE_DECISION("   Removing {}", address);
    intfIpToRouterIdMappingTable_->intfIpToIdDel(address);
  }
}

}  // namespace MplsAgent
