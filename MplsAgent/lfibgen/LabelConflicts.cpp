#include "MplsAgent/lfibgen/LabelConflicts.h"

#include "MplsAgent/state/LfibGenTraits.h"
#include "platform/kiv/system/Log.h"
#include "platform/lumo/Assert.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("LfibGenSm");

static constexpr Kiv::Seconds kConflictLogDelay = 2;

static constexpr Kiv::LogHandle kLabelConflict{
    "ROUTING_MPLS_LIB_LABEL_CONFLICT", Kiv::LogSeverity::error,
    "MPLS LIB for %s uses the same input label for distinct FECs",
    "One or more input labels are being used by a given label distribution protocol (e.g. ISIS-SR, LDP), for distinct "
    "FECs.  While this situation may occur transiently during reconfiguration, it should not persist.",
    "To solve this issue, inspect the LIB for the specified protocol using show mpls <protocol> bindings.  This will "
    "indicate that the same input label (or local binding) is used for more than one FEC.  It is likely due to a "
    "misconfiguration in the network, and that will need to be resolved."};

static constexpr Kiv::LogHandle kLabelConflictResolved{
    "ROUTING_MPLS_LIB_LABEL_CONFLICT_RESOLVED", Kiv::LogSeverity::error,
    "MPLS LIB for %s no longer uses the same input label for distinct FECs",
    "One or more input labels were being used by a given label distribution protocol (e.g. ISIS-SR, LDP), for distinct "
    "FECs, but the conflict has now been resolved.",
    Kiv::NoActionRequired};

static std::string_view displayName(Mpls::LFib::Source source) {
  const char* name = lfibGenTraits(source).displayName;
  if (!name) Lumo::fatal("Invalid LFIB source for LfibGenSm");
  return name;
}

LabelConflicts::LabelConflicts(Kiv::StateMachine* owner, Mpls::LFib::Source source, Ptr<Zok::TaskScheduler> scheduler,
                               std::function<bool()> isSettled)
    : source_(source),
      isSettled_(std::move(isSettled)),
      conflictLogTimer_(owner, std::move(scheduler), "LfibGenConflictLog", [this] { handleConflictLogTimer(); }) {}

void LabelConflicts::conflictFecIs(Zonet::MplsLabel label, const Fec& fec) {
  if (!conflictFec_.insert({label, fec}).second) return;
  TRACE_DECISION("conflicting FECs: {}", conflictFec_.size());
  if (!persistentConflict_ && !conflictLogTimer_.taskScheduled())
    conflictLogTimer_.scheduleTaskDelay(kConflictLogDelay);
}

void LabelConflicts::conflictFecDel(Zonet::MplsLabel label, const Fec& fec) {
  if (conflictFec_.empty() || !conflictFec_.erase({label, fec})) return;
  TRACE_DECISION("conflicting FECs: {}", conflictFec_.size());
  if (!conflictFec_.empty()) return;
  conflictLogTimer_.stopTimerTask();
  persistentConflictIs(false);
}

void LabelConflicts::handleConflictLogTimer() {
  const bool settled = isSettled_();
  TRACE_HANDLER("conflicting FECs: {} conflictFecProcessingDone:{}", conflictFec_.size(), settled);
  if (settled)
    persistentConflictIs(true);
  else
    conflictLogTimer_.scheduleTaskDelay(kConflictLogDelay);
}

void LabelConflicts::persistentConflictIs(bool persistent) {
  if (persistent == persistentConflict_) return;
  persistentConflict_ = persistent;
  Kiv::log(persistent ? kLabelConflict : kLabelConflictResolved, displayName(source_));
}

}  // namespace MplsAgent
