#include "MplsAgent/lfibgen/LdpTunnels.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using namespace Tunnel::TunnelTable;

TRACE_MODULE("LfibGenSm");

static constexpr Kiv::Seconds kCleanupDelay = 60;

LdpTunnels::LdpTunnels(Kiv::Ptr<LdpTunnelTable> table, const Kiv::Ptr<Zok::TaskScheduler>& scheduler)
    : table_(std::move(table)),
      cleanupTimer_(this, scheduler, "LdpTunnelCleanupTimer", [this] { handleCleanupTimer(); }),
      cleanup_(this, scheduler, "LdpTunnelCleanup") {}

void LdpTunnels::adopt(Zok::WalkQueue& walks, std::function<void()> done) {
  if (table_->entrys()) {
    cleanupTimer_.scheduleTaskDelay(kCleanupDelay);
    TRACE_DECISION("  scheduled cleanup for {}", cleanupTimer_.currentExpirationTime());
  }
  walks.add(
      table_->entry(),
      [this](const LdpTunnelTableEntry& entry) {
        if (!orphanTunnel_.find(entry.tunnelId)) orphanTunnel_.insert({entry.tunnelId});
        mplsFecToTunnelId_.take(entry.tep);
        mplsFecToTunnelId_.insert({entry.tep, entry.tunnelId});
        tunnelIdCounter_ = std::max(tunnelIdCounter_, entry.tunnelId.index());
      },
      std::move(done));
}

static MplsVia tunnelVia(const Mpls::Via& via, bool entropyLabel) {
  const bool pops = via.labelAction == Zonet::MplsLabelAction::pop;
  const bool overTunnel = Zonet::DynamicTunnelIntfId::isDynamicTunnelIntfId(via.intf);
  return {.nextHop = overTunnel ? Zonet::IpGenAddr() : via.nextHop,
          .fibViaFlag = via.fibViaFlag,
          .intf = via.intf,
          .labelOperation = {.action = Zonet::MplsLabelAction::push,
                             .entropyLabel = entropyLabel,
                             .labelStack = {pops ? Zonet::MplsLabel::implicitNull : via.labelStack.top()}}};
}

void LdpTunnels::publish(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool ucmp, bool entropyLabel) {
  const Fec& fec = fecConfig.fwdEqvClass();
  const TunnelId id = tunnelIdFor(fec);
  LdpTunnelTableEntry entry{.tunnelId = id, .metricPref = fecConfig.metricPref(), .tep = fec.prefix(), .ucmp = ucmp};
  for (const Mpls::Via& via : viaSet.via()) {
    if (entry.via.size() == kMaxVias) break;
    entry.via.push_back(tunnelVia(via, entropyLabel && id.supportsEntropyLabelPush()));
  }
  TRACE_DECISION("Publish LDP tunnel entry: {}", entry);
  table_->entryIs(std::move(entry));
  orphanTunnel_.take(id);
}

TunnelId LdpTunnels::tunnelIdFor(const Fec& fec) {
  if (const auto* known = mplsFecToTunnelId_.find(fec)) return known->value;
  const TunnelId id = TunnelId::convertToTunnelValue(TunnelType::ldpTunnel_, ++tunnelIdCounter_);
  TRACE_DECISION("Allocating new LDP tunnelId:{}", id);
  mplsFecToTunnelId_.insert({fec, id});
  return id;
}

void LdpTunnels::withdraw(const Fec& fec) {
  const auto* known = mplsFecToTunnelId_.find(fec);
  if (!known) return;
  const TunnelId id = known->value;
  if (orphanTunnel_.find(id)) {
    TRACE_DECISION(" defer removal of tunnel {} to cleanupTimer handler", id);
    return;
  }
  TRACE_DECISION("Deleting LDP tunnel table entry tunnelId:{}", id);
  table_->entryDel(id);
}

void LdpTunnels::handleCleanupTimer() {
  TRACE_HANDLER();
  cleanup_.add(Kiv::SetRange<TunnelId>(orphanTunnel_), [this](const TunnelId& id) {
    if (!orphanTunnel_.take(id)) return;  // claimed in the last moment
    TRACE_DECISION("  remove orphaned LDP tunnel: {}", id);
    table_->entryDel(id);
  });
}

void LdpTunnels::handleDelete() {
  if (!replaced()) table_->entryDelAll();
}

}  // namespace MplsAgent
