#include "platform/fib/FecModeSm.h"

#include "platform/kiv/system/Log.h"

namespace Ira {

static constexpr Kiv::LogHandle kRestartNeeded{
    "FIB_FEC_MODE_CHANGED", Kiv::LogSeverity::error, "The FEC mode is now %s",
    "The agent still reads the adjacencies of the mode in which it started.", "Restart the agent."};

FecModeSm::FecModeSm(Ptr<const L3::Config> l3Config, Ptr<Memtab::Fib::FecModeStatus> fecModeStatus)
    : l3Config_(std::move(l3Config)), fecModeStatus_(std::move(fecModeStatus)) {
  watch<L3::Config::fecModeAttr>(l3Config_, [this] { handleInitialized(); });
}

void FecModeSm::handleInitialized() {
  if (l3Config_) fecModeStatus_->fecModeIs(l3Config_->fecMode());
}

FecModeRestartSm::FecModeRestartSm(Ptr<const Memtab::Fib::FecModeStatus> fecModeStatus)
    : fecModeStatus_(std::move(fecModeStatus)), started_(fecModeStatus_->fecMode()) {
  watch<Memtab::Fib::FecModeStatus::fecModeAttr>(fecModeStatus_, [this] { handleFecMode(); });
}

void FecModeRestartSm::handleFecMode() {
  const L3::FecMode mode = fecModeStatus_->fecMode();
  if (mode != started_) Kiv::log(kRestartNeeded, stringValue(mode));
}

}  // namespace Ira
