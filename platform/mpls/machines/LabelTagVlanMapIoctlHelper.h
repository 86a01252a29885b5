#pragma once
#include "platform/host/Mounts.h"
#include "platform/kiv/Kiv.h"
#include "platform/mpls/status/LfibL2EvpnStatus.h"
#include "platform/zok/IoctlDrv.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace Mpls {

// What a producer has put into the driver's table. `run` counts the producer's starts, and each entry has the run that
// last wrote it. The driver can't be asked for its table, so this record is kept in the central database, where it
// outlives a crash.
class LabelTagVlanMapRecord final : public Kiv::Entity {
  KIV_VALUE(uint32_t, run)
  KIV_MAP(uint32_t, uint32_t, label)
  KIV_MAP(VlanAwareDecapKey, uint32_t, labelTag)
};

// Tells the driver the VLAN of each label whose path ends at this router. Each call is one command, its name and its
// arguments in decimal: "labeltag_vlan_map 6100 41 941 1". The last call for a label, or for a label and a tag, holds.
class LabelTagVlanMapIoctlHelper final : public Kiv::StateMachine {
 public:
  // The record lies at "mpls/labelTagVlanMap/<producer>/<labelBlockAllocationName>".
  LabelTagVlanMapIoctlHelper(const std::string& producer, const Kiv::Ptr<Zok::TaskScheduler>& scheduler,
                             const AgentBase::Mounts& corestore, Kiv::Ptr<Zok::IoctlDrvInterface> driver,
                             const std::string& labelBlockAllocationName, Kiv::Ptr<Zok::SweepGate> sweepGate);

  // A call with neither a VLAN nor a flag removes the label from the driver.
  void vpn_label_vlan_id_map(uint32_t label, uint32_t vlanIpv4, uint32_t vlanIpv6, bool cw, bool fl, bool dot1qXlate,
                             bool l2Payload, bool strip);
  void labeltag_vlan_map(uint32_t label, uint16_t tag, uint16_t vlanId, bool add);

  // After 60 s, removes from the driver what only an earlier run has written. By then the labels that still exist have
  // been published again, and this run has written them.
  void sweepStaleEntriesSchedule();

 private:
  void handleInitialized() override;
  void sweepStaleEntries();
  bool command(std::string name, std::initializer_list<uint32_t> arguments);

  const Kiv::Ptr<Zok::IoctlDrvInterface> driver_;
  const Kiv::Ptr<LabelTagVlanMapRecord> record_;
  Zok::SweepTimer sweepTimer_;
  Zok::WalkQueue walks_;
};

}  // namespace Mpls
