/*
 * Publishes a tunnel entry for each FEC it is given and remembers the FEC's tunnel id, which
 * outlives a withdrawal, so a FEC that comes back gets the same id. Entries already in the tables
 * at the start are adopted as not yet published. publish() marks its tunnel as published, and when
 * the cleanup timer fires, entries of this source without that mark are deleted. FECs with an
 * algorithm may have a table and an index allocator of their own; outputFor() picks the pair.
 */
#include "MplsAgent/lfibgen/FecTunnels.h"

#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {
using namespace Tunnel::TunnelTable;
using Mpls::LFib::Source;

TRACE_MODULE("LfibGenSm");

FecTunnels::FecTunnels(Source source, Output prefix, Output flexAlgo, Ptr<const FlexAlgo::Config> flexAlgoConfig,
                       const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate)
    : kind_(lfibGenTraits(source).tunnels),
      prefix_(std::move(prefix)),
      flexAlgo_(std::move(flexAlgo)),
      flexAlgoConfig_(std::move(flexAlgoConfig)),
      cleanupTimer_(this, scheduler, std::move(sweepGate), "TunnelCleanupTimer", [this] { handleCleanupTimer(); }),
      cleanup_(this, scheduler, "TunnelCleanup") {
  if (!prefix_.idxAlloc) Lumo::fatal("The SR tunnel index allocator is not set");
  // The output for flexible algorithms may be missing as a whole, but a table without an allocator
  // could not number its tunnels.
  if (flexAlgo_.table && !flexAlgo_.idxAlloc) Lumo::fatal("FlexAlgo tunnel allocator is not set");
}

void FecTunnels::adopt(Zok::WalkQueue& walks, std::function<void()> done) {
  // With empty tables there is nothing to adopt, so no orphans can be left and the timer is not
  // needed.
  if (prefix_.table->entrys() || (flexAlgo_.table && flexAlgo_.table->entrys())) {
    cleanupTimer_.start(Zok::kSweepDelay);
    TRACE_DECISION("  scheduled cleanup for {}", cleanupTimer_.currentExpirationTime());
  }
  const auto adoptEntry = [this](const Entry& entry) { adopt(entry); };
  if (flexAlgo_.table) walks.add(flexAlgo_.table->entry(), adoptEntry);
  // `done` goes with this walk because it is queued last and is there in any case, while the other
  // one depends on a table that may be missing.
  walks.add(prefix_.table->entry(), adoptEntry, std::move(done));
}

void FecTunnels::adopt(const Entry& entry) {
  const Fec fec = fecOf(entry);
  if (!isOurs(entry.tunnelId) || !outputFor(fec).table) return;
  // If two entries map to the same FEC, the one visited later replaces the earlier. The other then
  // no longer matches the remembered id and is deleted at cleanup.
  mplsFecToTunnelId_.take(fec);
  mplsFecToTunnelId_.insert({fec, false, entry.tunnelId});
  // newTunnelId() draws from the same allocator, so it has to know of the indexes already in use.
  outputFor(fec).idxAlloc->setIdx(entry.tunnelId.index());
}

FecTunnels::Fec FecTunnels::fecOf(const Entry& entry) {
  const TunnelId& id = entry.tunnelId;
  // Reverses what publish() writes: the prefix is the entry's tep, and the algorithm is part of
  // the tunnel id. So the FEC can be found from an entry alone.
  return id.isFlexAlgo() ? Fec::prefixAlgoFec(entry.tep, id.extractFlexAlgoId()) : Fec(entry.tep);
}

FecTunnels::Color FecTunnels::flexAlgoColorForAlgo(FlexAlgo::AlgoId algo) const {
  const auto definition = flexAlgoConfig_ ? flexAlgoConfig_->definition(algo) : nullptr;
  return definition ? Color{definition->color(), definition->colorDefined()} : Color{};
}

static MplsVia tunnelVia(const Mpls::Via& via, bool overTunnel, bool entropyLabel) {
  const bool pops = via.labelAction == Zonet::MplsLabelAction::pop;
  // A tunnel entry has pushes only. A swap to 300 becomes a push of 300, and a pop becomes a push
  // of implicit null, which adds no label to the packet. For a via that is itself a tunnel the
  // next hop stays empty and the interface alone tells the way.
  return {.nextHop = overTunnel ? Zonet::IpGenAddr() : via.nextHop,
          .fibViaFlag = via.fibViaFlag,
          .intf = via.intf,
          .labelOperation = {.action = Zonet::MplsLabelAction::push,
                             .entropyLabel = entropyLabel,
                             .labelStack = {pops ? Zonet::MplsLabel::implicitNull : via.labelStack.top()}}};
}

void FecTunnels::publish(const FecConfig& fecConfig, const Mpls::ViaSet& viaSet, bool ucmp, bool entropyLabel) {
  const Fec& fec = fecConfig.fwdEqvClass();
  const auto& table = outputFor(fec).table;
  if (!table) return;
  FecTunnel* tunnel = mplsFecToTunnelId_.find(fec);
  if (!tunnel) tunnel = mplsFecToTunnelId_.insert({fec, false, newTunnelId(fec)});
  // From here on the tunnel is no longer a leftover: cleanup keeps it, and withdraw() deletes it
  // at once.
  tunnel->published = true;
  const Color color = tunnel->id.isFlexAlgo() ? flexAlgoColorForAlgo(fec.algoId()) : Color();
  Entry entry{.tunnelId = tunnel->id,
              .metricPref = fecConfig.metricPref(),
              .tunnelPref = isLdp() ? 55u : 65u,
              .tep = fec.prefix(),
              .ucmp = ucmp,
              .colorDefined = color.colorDefined,
              .color = color.color};
  for (const Mpls::Via& via : viaSet.via()) {
    // An entry takes at most kMaxVias vias; the ones after that are left out.
    if (entry.via.size() == kMaxVias) break;
    entry.via.push_back(tunnelVia(via, isLdp() && Zonet::DynamicTunnelIntfId::isDynamicTunnelIntfId(via.intf),
                                  entropyLabel && entry.tunnelId.supportsEntropyLabelPush()));
  }
  TRACE_DECISION("Publish {} tunnel entry: {}", entry.tunnelId.isFlexAlgo() ? "flexAlgo" : protocol(), entry);
  table->entryIs(std::move(entry));
}

TunnelId FecTunnels::newTunnelId(const Fec& fec) const {
  const Output& output = outputFor(fec);
  const TunnelType type = output.table->tableType();
  // For the srV6 kind the IPv6 bit goes into the index, so the id itself tells the family.
  const uint64_t index = output.idxAlloc->getIdx() | (kind_ == LfibGenTraits::Tunnels::srV6 ? TunnelId::kIpv6 : 0);
  if (fec.fecType() == Mpls::prefixAlgoFec()) return TunnelId::convertToFlexAlgoTunnelValue(type, fec.algoId(), index);
  const TunnelId id = TunnelId::convertToTunnelValue(type, index);
  TRACE_DECISION("Allocating new {} tunnelId:{}", protocol(), id);
  return id;
}

void FecTunnels::withdraw(const Fec& fec) {
  const FecTunnel* tunnel = mplsFecToTunnelId_.find(fec);
  if (!tunnel) return;
  const TunnelId id = tunnel->id;
  const auto& table = outputFor(fec).table;
  // An adopted entry that has not been published since the start stays until the cleanup timer, so
  // its FEC has time to be published again under the same id.
  if (!tunnel->published && table->entryHas(id)) {
    TRACE_DECISION(" defer removal of tunnel {} to cleanupTimer handler", id);
    return;
  }
  if (id.isFlexAlgo())
    TRACE_DECISION("Deleting FlexAlgo tunnel entry tunnelId:{}", id);
  else
    TRACE_DECISION("Deleting {} tunnel table entry tunnelId:{}", protocol(), id);
  // Only the table entry goes. The remembered id stays for the next publish().
  table->entryDel(id);
}

bool FecTunnels::publishes(const Fec& fec) const {
  const FecTunnel* tunnel = mplsFecToTunnelId_.find(fec);
  // Asks the table and not the published mark, so an adopted entry counts too.
  return tunnel && outputFor(fec).table->entryHas(tunnel->id);
}

void FecTunnels::handleCleanupTimer() {
  TRACE_HANDLER();
  for (const auto& table : {prefix_.table, flexAlgo_.table}) {
    if (!table) continue;
    cleanup_.add(table->entry(), [this, table](const Entry& entry) {
      const TunnelId& id = entry.tunnelId;
      const FecTunnel* tunnel = mplsFecToTunnelId_.find(fecOf(entry));
      // An entry survives only if its FEC has been published under this very id. Entries of other
      // sources in the same table are passed over.
      if (!isOurs(id) || (tunnel && tunnel->published && tunnel->id == id)) return;
      TRACE_DECISION("  remove orphaned {} tunnel: {}", protocol(), id);
      table->entryDel(id);
    });
  }
}

void FecTunnels::handleDelete() {
  // When this machine has been replaced, the entries stay in the tables, where adopt() can take
  // them over.
  if (replaced()) return;
  if (isLdp()) return prefix_.table->entryDelAll();  // no other label source has tunnels in this table
  for (const auto& table : {prefix_.table, flexAlgo_.table}) {
    if (!table) continue;
    for (const Entry& entry : table->entry())
      if (isOurs(entry.tunnelId)) table->entryDel(entry.tunnelId);
  }
}

Ptr<FecTunnels> fecTunnelsFactory(Source source, const LfibGenConfig& config, const Ptr<LdpTunnelTable>& ldpTunnelTable,
                                  const Ptr<Zok::TaskScheduler>& scheduler, const Ptr<Zok::SweepGate>& sweepGate) {
  using Output = FecTunnels::Output;
  const LfibGenTraits::Tunnels kind = lfibGenTraits(source).tunnels;
  if (kind == LfibGenTraits::Tunnels::none) return nullptr;
  if (kind == LfibGenTraits::Tunnels::ldp)
    return Kiv::machine<FecTunnels>(source, Output{ldpTunnelTable, Lumo::make<MplsHelper::SrTunnelIdxAllocator>()},
                                    Output(), nullptr, scheduler, sweepGate);
  return Kiv::machine<FecTunnels>(source, Output{config.srTunnelTable(), config.srTunnelIdxAlloc()},
                                  Output{config.flexAlgoTunnelTable(), config.flexAlgoTunnelIdxAlloc()},
                                  config.flexAlgoConfig(), scheduler, sweepGate);
}

}  // namespace MplsAgent
