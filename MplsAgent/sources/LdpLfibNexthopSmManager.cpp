#include "MplsAgent/sources/LdpLfibNexthopSmManager.h"

#include "MplsAgent/sources/FecConfigRouteSelectorSm.h"
#include "MplsAgent/sources/LfibNexthopConfigSm.h"
#include "MplsAgent/sources/LfibNexthopStatusSm.h"

namespace MplsAgent {

LdpLfibNexthopSmManager::LdpLfibNexthopSmManager(Ptr<FecConfigMap> fecConfigMap, NexthopResolver ldp,
                                                 NexthopResolver ldpOverRsvp, Ptr<Zok::TaskScheduler> ldpScheduler,
                                                 Ptr<Zok::TaskScheduler> scheduler, Ptr<Zok::SweepGate> sweepGate)
    : fecConfigMap_(std::move(fecConfigMap)),
      ldp_(std::move(ldp)),
      ldpOverRsvp_(std::move(ldpOverRsvp)),
      ldpScheduler_(std::move(ldpScheduler)),
      scheduler_(std::move(scheduler)),
      sweepGate_(std::move(sweepGate)) {}

void LdpLfibNexthopSmManager::handleInitialized() {
  const auto ldpStatus = Lumo::make<FecConfigNexthopStatusMap>();
  const auto ldpOverRsvpStatus = Lumo::make<FecConfigNexthopStatusMap>();
  machines_.run<FecConfigRouteSelectorSm>(ldpOverRsvpStatus, ldpStatus, fecConfigMap_);
  for (const NexthopResolver& resolver : {ldp_, ldpOverRsvp_})
    machines_.run<LfibNexthopConfigSm>(
        fecConfigMap_, resolver.config->vrfIs(L3::DEFAULT_NS, Routing::NexthopStatusFecIdType::resolverId), scheduler_,
        sweepGate_);
  machines_.run<LfibNexthopStatusSm>("LDP", "ldp", ldp_, fecConfigMap_, ldpStatus, ldpScheduler_);
  machines_.run<LfibNexthopStatusSm>("LDP over RSVP", "ldp-over-rsvp", ldpOverRsvp_, fecConfigMap_, ldpOverRsvpStatus,
                                     scheduler_);
}

void LdpLfibNexthopSmManager::handleDelete() {
  ldp_.config->vrfDel(L3::DEFAULT_NS);
  ldpOverRsvp_.config->vrfDel(L3::DEFAULT_NS);
}

}  // namespace MplsAgent
