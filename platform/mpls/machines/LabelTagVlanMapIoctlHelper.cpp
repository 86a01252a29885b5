/*
 * Sends label and tag commands to the driver and keeps a record of them that outlives the process.
 * Each start raises the record's run number, and each add stamps its entry with it. The sweep
 * later walks the record and removes, through the same two calls, whatever still has another run's
 * number.
 */
#include "platform/mpls/machines/LabelTagVlanMapIoctlHelper.h"

#include "platform/trace/Trace.h"

KIV_TYPE(Mpls::LabelTagVlanMapRecord)

namespace Mpls {

TRACE_MODULE("LabelTagVlanMapIoctlHelper");

LabelTagVlanMapIoctlHelper::LabelTagVlanMapIoctlHelper(const std::string& producer,
                                                       const Kiv::Ptr<Zok::TaskScheduler>& scheduler,
                                                       const AgentBase::Mounts& corestore,
                                                       Kiv::Ptr<Zok::IoctlDrvInterface> driver,
                                                       const std::string& labelBlockAllocationName,
                                                       Kiv::Ptr<Zok::SweepGate> sweepGate)
    : driver_(std::move(driver)),
      record_(corestore.write("mpls/labelTagVlanMap/" + producer + "/" + labelBlockAllocationName)),
      sweepTimer_(this, scheduler, std::move(sweepGate), "sweepStaleEntries", [this] { sweepStaleEntries(); }),
      walks_(this, scheduler, "sweepStaleEntries") {}

// Must precede the first add: an entry stamped earlier would have the old number and be swept.
// When the run goes from 4 to 5, entries with 4 are stale until written again.
void LabelTagVlanMapIoctlHelper::handleInitialized() { record_->runIs(record_->run() + 1); }

// record_ gets an entry before the driver does, and keeps it until the driver has removed its own. So after a crash the
// record has all that the driver may hold.
void LabelTagVlanMapIoctlHelper::vpn_label_vlan_id_map(uint32_t label, uint32_t vlanIpv4, uint32_t vlanIpv6, bool cw,
                                                       bool fl, bool dot1qXlate, bool l2Payload, bool strip) {
  const bool add = vlanIpv4 || vlanIpv6 || cw || fl || dot1qXlate || l2Payload || strip;
  if (add) record_->labelIs(label, record_->run());
  const bool done = command("vpn_label_vlan_id_map", {label, vlanIpv4, vlanIpv6, cw, fl, dot1qXlate, l2Payload, strip});
  // If the driver does not confirm the removal, the entry stays, and the sweep of a later run
  // tries again.
  if (done && !add) record_->labelDel(label);
}

void LabelTagVlanMapIoctlHelper::labeltag_vlan_map(uint32_t label, uint16_t tag, uint16_t vlanId, bool add) {
  if (add) record_->labelTagIs({label, tag}, record_->run());
  const bool done = command("labeltag_vlan_map", {label, tag, vlanId, add});
  if (done && !add) record_->labelTagDel({label, tag});
}

void LabelTagVlanMapIoctlHelper::sweepStaleEntriesSchedule() { sweepTimer_.start(Zok::kSweepDelay); }

void LabelTagVlanMapIoctlHelper::sweepStaleEntries() {
  TRACE_HANDLER();
  // Looks the run up by key when the walk reaches the entry. Null means that it has been removed
  // meanwhile, the present number that this run has written it again.
  const auto stale = [this](const uint32_t* run) { return run && *run != record_->run(); };
  walks_.add(record_->label(), [=, this](const auto& entry) {
    // No VLAN and no flag make this a removal, which also drops the record's entry once the driver
    // confirms.
    if (stale(record_->labelFind(entry.k))) vpn_label_vlan_id_map(entry.k, 0, 0, false, false, false, false, false);
  });
  walks_.add(record_->labelTag(), [=, this](const auto& entry) {
    if (stale(record_->labelTagFind(entry.k))) labeltag_vlan_map(entry.k.label, entry.k.tag, 0, false);
  });
}

bool LabelTagVlanMapIoctlHelper::command(std::string name, std::initializer_list<uint32_t> arguments) {
  // Flags arrive as 0 or 1, so removing label 6100 gives "vpn_label_vlan_id_map 6100 0 0 0 0 0 0
  // 0".
  for (const uint32_t argument : arguments) name += ' ' + std::to_string(argument);
  return driver_->tell(name);
}

}  // namespace Mpls
