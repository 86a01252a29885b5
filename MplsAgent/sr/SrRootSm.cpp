#include "MplsAgent/sr/SrRootSm.h"

#include "MplsAgent/sr/SrIgpSm.h"
#include "MplsAgent/sr/SrPublishedTablesSm.h"
#include "platform/routing/VrfName.h"
#include "platform/trace/Trace.h"

namespace MplsAgent {

TRACE_MODULE("SegmentRoutingSm");

using Kiv::Dir;

SrRootSm::SrRootSm(Ptr<const Dir> srCorestoreDir, SrInputs inputs)
    : srCorestoreDir_(std::move(srCorestoreDir)), inputs_(std::move(inputs)) {}

SrRootSm::~SrRootSm() = default;

void SrRootSm::handleInitialized() {
  TRACE_HANDLER();
  for (const SrIgpMplsSource& igp : kSrIgps)
    machines_.run<SrPublishedTablesSm>(igp, inputs_.srContext, inputs_.memtab, inputs_.scheduler, inputs_.sweepGate);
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

// Setting up an IGP wakes other machines, which may change srCorestoreDir_ and so call this again. rerun_ then repeats
// the loop after the present one.
void SrRootSm::handleSrCorestore() {
  TRACE_HANDLER();
  rerun_([this] {
    for (const SrIgpMplsSource& igp : kSrIgps) handleSrIgpPath(igp);
  });
}

// When the IGP's status has been replaced, the SrIgpSm of the old status ends before that of the new one starts.
void SrRootSm::handleSrIgpPath(const SrIgpMplsSource& igp) {
  const auto dir = Lumo::cast<const Dir>(srCorestoreDir_->entityPtr(std::string(igp.igpName)));
  const auto status = dir ? Lumo::cast<const Mpls::SegmentRouting::Status>(dir->entityPtr(L3::DEFAULT_NS)) : nullptr;
  Ptr<SrIgpSm>& machine = srIgpSm_[igp.igpName];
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
