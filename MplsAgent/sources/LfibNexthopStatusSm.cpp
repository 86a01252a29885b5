/*
 * Turns a resolver's answers into ways in fecConfigNexthopStatus_. Changes of a FecConfig and
 * addresses from nexthopBacklog_ go through nexthopWorkQueue_, and a change of the VRF's tables
 * starts walks; both paths end in processNexthop(). That method works from the current state and
 * not from what changed, so looking at an address twice does no harm. It may read the two table
 * pointers only while monitorSm_ is there, since without it one of them may be null.
 */
#include "MplsAgent/sources/LfibNexthopStatusSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Mpls::FibVia;
using Mpls::FwdEqvClass;
using Routing::NexthopResolverVia;
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;

TRACE_MODULE("LfibNexthopStatusSm");

LfibNexthopStatusSm::LfibNexthopStatusSm(Lumo::String name, Lumo::String client, NexthopResolver resolver,
                                         Ptr<const FecConfigMap> fecConfigMap,
                                         Ptr<FecConfigNexthopStatusMap> fecConfigNexthopStatus,

                                         Ptr<Zok::TaskScheduler> scheduler)
    : name_(std::move(name)),
      client_(std::move(client)),
      resolver_(std::move(resolver)),
      fecConfigMap_(std::move(fecConfigMap)),
      fecConfigNexthopStatus_(std::move(fecConfigNexthopStatus)),
      scheduler_(std::move(scheduler)),
      nexthopWorkQueue_(this, scheduler_, "LfibNexthopStatusSm-nexthopWorkQueue",
                        [this](const IpGenAddr& address) { processNexthop(address); }),
      walks_(this, scheduler_, "LfibNexthopStatusSm-allNexthops") {
  // Either table may come first, so both notices lead to the same method, which starts the monitor
  // once the second one is there.
  const auto handleVrf = [this](const L3::VrfName& vrfName) { handleNexthopVrf(vrfName); };
  watch<Routing::NexthopStatus::vrfAttr>(resolver_.status, handleVrf);
  watch<Routing::NexthopResolverForwardingStatus::vrfAttr>(resolver_.forwardingStatus, handleVrf);
  watch<Routing::NexthopBacklog::backlogAttr>(nexthopBacklog_,
                                              [this](const IpGenAddr& address) { handleBacklog(address); });
  watch<FecConfigMap::fecConfigAttr>(fecConfigMap_, [this](const FwdEqvClass& fec) { handleFecConfig(fec); });
}

void LfibNexthopStatusSm::handleInitialized() { handleNexthopVrf(L3::DEFAULT_NS); }

void LfibNexthopStatusSm::handleNexthopVrf(const L3::VrfName& vrfName) {
  TRACE_HANDLER(vrfName);
  if (vrfName != L3::DEFAULT_NS) return;
  nexthopStatus_ = resolver_.status->vrf(vrfName);
  nexthopForwardingStatus_ = resolver_.forwardingStatus->vrf(vrfName);
  if (nexthopStatus_ && nexthopForwardingStatus_) {
    TRACE_DECISION("Instantiating {} next hop status SMs", name_);
    monitorSm_.ensure(client_, nexthopStatus_, nexthopBacklog_, nexthopForwardingStatus_, scheduler_,
                      resolver_.overheard ? resolver_.config->vrf(vrfName) : nullptr);
  } else {
    TRACE_DECISION("Destroying {} next hop status SMs", name_);
    monitorSm_.drop();
  }
  // Walks begun with the earlier tables are dropped, as the new ones start over. The first walk
  // goes over the existing ways and so also finds those to remove; the second finds FECs without a
  // way, which can get one only while the monitor runs.
  walks_.clear();
  walks_.add(fecConfigNexthopStatus_->fecConfig(),
             [this](const auto& status) { processNexthop(status.k.prefix().ipGenAddr()); });
  if (monitorSm_)
    walks_.add(fecConfigMap_->fecConfig(),
               [this](const FecConfig& fecConfig) { processNexthop(fecConfig.fwdEqvClass().prefix().ipGenAddr()); });
}

void LfibNexthopStatusSm::handleFecConfig(const FwdEqvClass& fec) {
  // Without the monitor no way can be added, and the walk begun when it went removes the old ones.
  if (monitorSm_) nexthopWorkQueue_.add(fec.prefix().ipGenAddr());
}

// backlogDel() changes the backlog too, and so calls this again; then there is nothing to take out.
void LfibNexthopStatusSm::handleBacklog(const IpGenAddr& address) {
  if (nexthopBacklog_->backlogDel(address)) nexthopWorkQueue_.add(address);
}

void LfibNexthopStatusSm::processNexthop(const IpGenAddr& address) {
  TRACE_HANDLER(address);
  const FwdEqvClass fec{IpGenPrefix(address)};
  if (!fecConfigMap_->fecConfigHas(fec)) {
    TRACE_DECISION("FecConfig has been removed {}", fec);
    fecConfigNexthopStatus_->fecConfigDel(fec);
    return;
  }
  FecConfigNexthopStatus now;
  if (const auto answer = monitorSm_ ? nexthopStatus_->nexthop(address) : Routing::NexthopStatusEntry()) {
    const auto* vias = nexthopForwardingStatus_->nexthopResolverIdViaFind(answer.resolverId);
    // Returning here leaves the entry untouched, whereas an address without an answer goes on with
    // an empty `now` and loses its way.
    if (!vias) {
      TRACE_DECISION("Missing NexthopResolverIdVia {}", answer.resolverId);
      return;
    }
    now = {usableVias(*vias), answer.metricPref};
  } else {
    TRACE_DECISION("Missing NexthopStatusEntry {}", address);
  }
  if (const auto* before = fecConfigNexthopStatus_->fecConfigFind(fec))
    for (const FibVia& via : before->viaAllIntf)
      if (!now.viaAllIntf.contains(via)) TRACE_DECISION("Remove {}, {}", via.nextHop, via.intf);
  if (now == FecConfigNexthopStatus())
    fecConfigNexthopStatus_->fecConfigDel(fec);
  else
    fecConfigNexthopStatus_->fecConfigIs(fec, std::move(now));
}

// The primary vias that labelled packets can take: not those on which the resolver would push a label of its own.
FecConfigNexthopStatus::Vias LfibNexthopStatusSm::usableVias(const Routing::NexthopResolverIdVia& vias) {
  FecConfigNexthopStatus::Vias usable;
  // A via is left out when any one check holds, and the order decides just which reason is traced.
  // Of a plain via, a backup via and one on a management interface, only the plain one remains,
  // with its weight.
  for (const NexthopResolverVia& via : vias) {
    if (Interface::isManagementOrInternalInterface(via.intf)) {
      TRACE_DECISION("Skip unusable intfId {}, {}", via.nextHop, via.intf);
    } else if (via.mplsLabel.isOnWire()) {
      TRACE_DECISION("Skip valid label {}, {}, {}", via.nextHop, via.intf, via.mplsLabel);
    } else if (via.backup) {
      TRACE_DECISION("Skip backup via {}, {}", via.nextHop, via.intf);
    } else {
      TRACE_DECISION("Add {}, {} ({})", via.nextHop, via.intf, via.weight);
      usable.insert({.nextHop = via.nextHop, .intf = via.intf, .weight = via.weight});
    }
  }
  return usable;
}

}  // namespace MplsAgent
