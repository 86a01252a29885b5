#include "MplsAgent/sources/BgpLuIntfIpToRouterIdSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::RouterId;

TRACE_MODULE("BgpLuIntfIpToRouterIdSm");

BgpLuIntfIpToRouterIdSm::BgpLuIntfIpToRouterIdSm(Ptr<const Mpls::LabelBindingTableColl> plbtColl,
                                                 Ptr<Mpls::IntfIpToRouterIdMappingTable> intfIpToIdTable)
    : plbtColl_(std::move(plbtColl)), intfIpToIdTable_(std::move(intfIpToIdTable)) {
  watch<Mpls::LabelBindingTableColl::bindingTableAttr>(plbtColl_,
                                                       [this](const RouterId& rtrId) { handlePeerRouterId(rtrId); });
}

void BgpLuIntfIpToRouterIdSm::handleInitialized() {
  TRACE_HANDLER();
  for (const Mpls::LabelBindingTable& table : plbtColl_->bindingTable()) handlePeerRouterId(table.routerId());
  for (const auto& [address, rtrId] : intfIpToIdTable_->intfIpToId()) {
    if (plbtColl_->bindingTableHas(rtrId)) continue;
    TRACE_DECISION("Clearing IntfIpToRouterId for stale routerId {}", rtrId);
    handlePeerRouterId(rtrId);
  }
}

void BgpLuIntfIpToRouterIdSm::handlePeerRouterId(const RouterId& rtrId) {
  TRACE_HANDLER(rtrId);
  const Zonet::IpGenAddr address = rtrId.ipGenAddr();
  if (!address) return;
  if (plbtColl_->bindingTableHas(rtrId))
    peers_.insert({address, rtrId});
  else
    peers_.erase({address, rtrId});
  if (const auto lowest = peers_.lower_bound({address, {}}); lowest != peers_.end() && lowest->first == address) {
    TRACE_DECISION("Adding IntfIpToRouterId mapping");
    intfIpToIdTable_->intfIpToIdIs(address, lowest->second);
  } else {
    TRACE_DECISION("Deleting IntfIpToRouterId mapping");
    intfIpToIdTable_->intfIpToIdDel(address);
  }
}

}  // namespace MplsAgent
