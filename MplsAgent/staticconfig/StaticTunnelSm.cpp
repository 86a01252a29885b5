#include "MplsAgent/staticconfig/StaticTunnelSm.h"

#include <algorithm>
#include <unordered_set>

#include "platform/kiv/value/Text.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

using Tunnel::TunnelTable::kMaxVias;
using Tunnel::TunnelTable::MplsVia;
using Tunnel::TunnelTable::StaticTunnelTableEntry;
using Zonet::AddressFamily;
using Zonet::IntfId;

TRACE_MODULE("StaticTunnelSm");

static std::string publishedName(const std::string& name) { return name.substr(0, StaticTunnelTableEntry::kMaxName); }

StaticTunnelSm::StaticTunnelSm(Ptr<const Tunnel::Static::Config> staticTunnelConfig,
                               Ptr<Tunnel::TunnelTable::StaticTunnelTable> staticTunnelTable,
                               Ptr<const Ip::Status> ipStatus, Ptr<const Ip6::Status> ip6Status,
                               Ptr<Zok::TaskScheduler> scheduler)
    : staticTunnelConfig_(std::move(staticTunnelConfig)),
      staticTunnelTable_(std::move(staticTunnelTable)),
      ipStatus_(std::move(ipStatus)),
      ip6Status_(std::move(ip6Status)),
      tunnelNameToIntfId_(this, std::move(scheduler), "StaticTunnelSm-TunnelNameToIntfId",
                          std::bind_front(&StaticTunnelSm::handleStaticTunnelConfig, this)) {
  watch<Tunnel::Static::Config::entryAttr>(staticTunnelConfig_,
                                           [this](const std::string& name) { handleStaticTunnelConfig(name); });
  const auto handleIntf = [this](IntfId intf) { handleIpIntfStatus(intf); };
  watch<Ip::Status::ipIntfStatusAttr>(ipStatus_, handleIntf);
  watch<Ip::Status::ipIntfStatusAttr, Ip::IpIntfStatus::dpRoutingEnabledAttr>(ipStatus_, handleIntf);
  watch<Ip6::Status::intfAttr>(ip6Status_, handleIntf);
  watch<Ip6::Status::intfAttr, Ip6::IntfStatus::dpRoutingEnabledAttr>(ip6Status_, handleIntf);
}

// Ids are given anew in each run. An entry of an earlier run stays if its id goes to a tunnel of the same name again.
// All other entries are deleted first, so that readers don't take a new tunnel for an old one with the same id.
void StaticTunnelSm::handleInitialized() {
  TRACE_HANDLER();
  std::unordered_set<TunnelId> kept;
  for (const ConfigEntry& config : staticTunnelConfig_->entry()) {
    if (!config.endPoint) continue;
    const TunnelId id = getTunnelIdForTunnelName(config);
    if (staticTunnelTable_->entry(id).name == publishedName(config.name)) kept.insert(id);
  }
  for (const StaticTunnelTableEntry& left : staticTunnelTable_->entry())
    if (!kept.contains(left.tunnelId)) staticTunnelTable_->entryDel(left.tunnelId);
  for (const ConfigEntry& config : staticTunnelConfig_->entry()) handleStaticTunnelConfig(config.name);
}

void StaticTunnelSm::handleStaticTunnelConfig(const std::string& name) {
  TRACE_HANDLER(name);
  const std::optional<ConfigEntry> config = staticTunnelConfig_->entryFind(name);
  if (!config || !config->endPoint) {
    if (config) TRACE_AT(1, "Leaving out tunnel {}: no end point", name);
    tunnelNameToIntfId_.keyDel(name);
    return removeTunnelFromTunnelTable(name, config.has_value());
  }
  Kiv::SmallArray<IntfId, 2> intfs;
  for (const MplsVia& via : config->via) intfs.push_back(via.intf);
  if (config->backupVia) intfs.push_back(config->backupVia.intf);
  tunnelNameToIntfId_.valuesAre(name, intfs);
  maybeCreateOrUpdateTunnelTableEntry(*config);
}

// Called for changes of IPv4 and IPv6 alike. Each tunnel over the interface then checks the family of its own end
// point.
void StaticTunnelSm::handleIpIntfStatus(IntfId intf) {
  TRACE_HANDLER(intf);
  if (!tunnelNameToIntfId_.wakeUsersOf(intf)) TRACE_DECISION("no tunnels");
}

void StaticTunnelSm::maybeCreateOrUpdateTunnelTableEntry(const ConfigEntry& config) {
  TRACE_HANDLER(config.name);
  const auto usable = [&](const MplsVia& via) { return shouldAddViaForTunnel(config, via); };
  const bool shouldAddPrimary = std::ranges::any_of(config.via, usable);
  const bool shouldAddBackup = config.backupVia && usable(config.backupVia);
  TRACE_DECISION("  shouldAddPrimary: {}, shouldAddBackup: {}", shouldAddPrimary, shouldAddBackup);
  StaticTunnelTableEntry entry{getTunnelIdForTunnelName(config), config.endPoint, publishedName(config.name)};
  if (!shouldAddPrimary && !shouldAddBackup) {
    TRACE_DECISION("  no valid vias");
    return removeTunnelFromTunnelTable(config.name, true);
  }
  if (shouldAddPrimary) {
    if (config.via.size() > kMaxVias) TRACE_AT(1, "Leaving out the vias of tunnel {} beyond {}", config.name, kMaxVias);
    for (const MplsVia& via : config.via)
      if (entry.via.size() < kMaxVias) entry.via.push_back(via);
  }
  if (shouldAddBackup) entry.backupVia.push_back(config.backupVia);
  TRACE_DECISION("  add tunnelId: {}", entry.tunnelId);
  staticTunnelTable_->entryIs(std::move(entry));
}

void StaticTunnelSm::removeTunnelFromTunnelTable(const std::string& name, bool configExists) {
  TRACE_HANDLER(name);
  const auto* assigned = tunnelNameToTunnelId_.find(name);
  if (!assigned) {
    TRACE_DECISION("tunnel ID not found");
    return;
  }
  const TunnelId id = assigned->value;
  if (!configExists) tunnelNameToTunnelId_.take(name);
  TRACE_DECISION("  remove tunnelId: {}", id);
  staticTunnelTable_->entryDel(id);
}

// The via's interface must route the family of the tunnel's end point. Null0, and interfaces that stand for an
// adjacency or a tunnel, are always usable.
bool StaticTunnelSm::shouldAddViaForTunnel(const ConfigEntry& config, const MplsVia& via) const {
  static const IntfId nullIntfId("Null0");
  if (via.intf == nullIntfId || Zonet::FecIdIntfId::isFecIdIntfId(via.intf) ||
      Zonet::DynamicTunnelIntfId::isDynamicTunnelIntfId(via.intf))
    return true;
  const auto status =
      config.endPoint.af() == AddressFamily::ipv6 ? ip6Status_->intf(via.intf) : ipStatus_->ipIntfStatus(via.intf);
  return status && status->dpRoutingEnabled();
}

// The id contains the family that the end point had when the id was given, even if the end point has changed since.
StaticTunnelSm::TunnelId StaticTunnelSm::getTunnelIdForTunnelName(const ConfigEntry& config) {
  if (const auto* assigned = tunnelNameToTunnelId_.find(config.name)) {
    TRACE_DECISION("previously assigned tunnel ID {}", assigned->value);
    return assigned->value;
  }
  const uint64_t family = config.endPoint.af() == AddressFamily::ipv6 ? TunnelId::kIpv6 : 0;
  const TunnelId id =
      TunnelId::convertToTunnelValue(Tunnel::TunnelTable::TunnelType::staticTunnel_, nextStaticTunnelIndex_++ | family);
  TRACE_DECISION("assigned tunnel ID {}", id);
  tunnelNameToTunnelId_.insert({config.name, id});
  return id;
}

}  // namespace MplsAgent
