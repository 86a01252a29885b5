#include "MplsAgent/sr/SrRootSm.h"

#include "MplsAgent/sr/SrIgpSm.h"
#include "MplsAgent/sr/SrIgpTiLfaSm.h"
#include "MplsAgent/sr/SrPublishedTablesSm.h"
#include "platform/routing/VrfName.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SegmentRoutingSm");

using Kiv::Dir;

SrRootSm::SrRootSm(Kiv::Ptr<const Dir> srCorestoreDir, SrInputs inputs)
    : srCorestoreDir_(std::move(srCorestoreDir)),
      inputs_(std::move(inputs)),
      staleTunnelsTask_(this, inputs_.scheduler, inputs_.sweepGate, "TiLfaStaleTunnelsTask",
                        [this] { inputs_.srContext->dedupTiLfaTunnelTable()->removeStaleTunnels(); }) {}

SrRootSm::~SrRootSm() = default;

void SrRootSm::handleInitialized() {
  TRACE_HANDLER();
  setupTiLfaTunnels();
  for (const SrIgpMplsSource& igp : kSrIgps) {
    machines_.run<SrPublishedTablesSm>(igp, inputs_.srContext, inputs_.memtab, inputs_.scheduler, inputs_.sweepGate);
    machines_.run<SrIgpTiLfaSm>(igp, inputs_);
  }
  followEach<Dir::entityPtrAttr>(srCorestoreDir_, [this](const std::string& igpName, const auto& entity, const auto&) {
    if (!srIgpMplsSource(igpName)) {
      TRACE_AT(1, "No segment routing for the IGP {}", igpName);
      return;
    }
    watch<Dir::entityPtrAttr>(Lumo::cast<const Dir>(entity), [this](const std::string& instance) {
      if (instance == L3::DEFAULT_NS) handleSrCorestore();
    });
    handleSrCorestore();
  });
}

// All packets of a protected route go through its tunnel. In a graceful restart the hardware forwards by the earlier
// run's routes and tunnels until the IGP is back, so the TI-LFA tunnels of that run stay as long as they do.
void SrRootSm::setupTiLfaTunnels() {
  const auto tunnels = makeDedupTiLfaTunnelTable(inputs_);
  inputs_.srContext->dedupTiLfaTunnelTableIs(tunnels);
  if (inputs_.ssoGracefulRestart)
    staleTunnelsTask_.start(SrPublishedTablesSm::kLeftoverTime);
  else
    tunnels->removeStaleTunnels();
}

// Setting an IGP up wakes many, and one of them may change the directory.
void SrRootSm::handleSrCorestore() {
  TRACE_HANDLER();
  rerun_([this] {
    for (const SrIgpMplsSource& igp : kSrIgps) handleSrIgpPath(igp);
  });
}

// The machine of a status that has been replaced ends before the next one starts.
void SrRootSm::handleSrIgpPath(const SrIgpMplsSource& igp) {
  const auto dir = Lumo::cast<const Dir>(srCorestoreDir_->entityPtr(std::string(igp.igpName)));
  const auto status = dir ? Lumo::cast<const Mpls::SegmentRouting::Status>(dir->entityPtr(L3::DEFAULT_NS)) : nullptr;
  Kiv::Ptr<SrIgpSm>& machine = srIgpSm_[igp.igpName];
  if (machine && machine->srCorestoreStatus() != status) {
    TRACE_DECISION("Deleting sr state");
    machine = nullptr;
  }
  if (status && !machine) {
    TRACE_DECISION("Creating sr state");
    machine = Kiv::machine<SrIgpSm>(igp, status, inputs_);
  }
}

}  // namespace MplsAgent
