/*
 * Keeps one next-hop request per FEC address in nexthopConfigs_. A change of a FecConfig first
 * brings networkFecs_ up to date and then asks isWanted(), which reads both that set and fecs_,
 * whether the address keeps its request. The cleanup after the start asks the same question about
 * the requests it finds.
 */
#include "MplsAgent/sources/LfibNexthopConfigSm.h"

#include "platform/trace/Trace.h"

namespace MplsAgent {
using Zonet::IpGenAddr;
using Zonet::IpGenPrefix;

TRACE_MODULE("LfibNexthopConfigSm");

LfibNexthopConfigSm::LfibNexthopConfigSm(Ptr<const FecConfigMap> fecs, Ptr<Routing::NexthopVrfConfig> nexthopConfigs,
                                         const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate)
    : fecs_(std::move(fecs)),
      nexthopConfigs_(std::move(nexthopConfigs)),
      cleanupTimer_(this, scheduler, std::move(sweepGate), "LfibNexthopConfigCleanupTimer",
                    [this] { handleCleanupTimer(); }),
      cleanup_(this, scheduler, "LfibNexthopConfigCleanup") {
  watch<FecConfigMap::fecConfigAttr>(fecs_, [this](const Fec& fec) { handleFecConfig(fec); });
}

void LfibNexthopConfigSm::handleInitialized() {
  // This looks for requests of an earlier run, so it must come before the loop, which adds
  // requests of this run.
  if (nexthopConfigs_->nexthops()) cleanupTimer_.start(Zok::kSweepDelay);
  for (const FecConfig& fecConfig : fecs_->fecConfig()) handleFecConfig(fecConfig.fwdEqvClass());
}

void LfibNexthopConfigSm::handleCleanupTimer() {
  TRACE_HANDLER();
  cleanup_.add(nexthopConfigs_->nexthop(), [this](const IpGenAddr& address) {
    if (!isWanted(address)) nexthopConfigs_->nexthopDel(address);
  });
}

void LfibNexthopConfigSm::handleFecConfig(const Fec& fec) {
  TRACE_HANDLER("k: {}", fec);
  const IpGenAddr address = fec.prefix().ipGenAddr();
  if (fec != Fec(IpGenPrefix(address))) {
    if (fecs_->fecConfigHas(fec))
      networkFecs_.insert({address, fec});
    else
      networkFecs_.erase({address, fec});
  }
  if (isWanted(address))
    nexthopConfigs_->nexthopIs(address);
  else
    nexthopConfigs_->nexthopDel(address);
}

bool LfibNexthopConfigSm::isWanted(const IpGenAddr& address) const {
  if (fecs_->fecConfigHas(IpGenPrefix(address))) return true;
  // Pairs sort by address first, so this finds the first FEC of the address, provided that Fec()
  // sorts before real ones.
  const auto first = networkFecs_.lower_bound({address, Fec()});
  return first != networkFecs_.end() && first->first == address;
}

}  // namespace MplsAgent
