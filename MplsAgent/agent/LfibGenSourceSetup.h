#pragma once
#include "MplsAgent/agent/LabelProtocols.h"
#include "MplsAgent/state/LfibGenSource.h"
#include "platform/mpls/status/LibProducerGrState.h"

namespace MplsAgent {

// What the machines of a bundle are built on, beside what stays the same for the life of the agent.
struct LfibGenInputs {
  bool operator==(const LfibGenInputs&) const = default;

  ProtocolTables local, peer;  // of the two protocols in the source's row
};

// Fills a new bundle as the row of its source says: its inputs, then its machines, which write `lfib`. grState is null
// where no graceful restart waits for the source.
void lfibGenSourceSetupAlt(LfibGenSource& bundle, const RootContext& ctx, const LfibGenInputs& inputs,
                           const Ptr<Mpls::LfibStatus>& lfib, const Ptr<Mpls::LibProducerGrState>& grState);

}  // namespace MplsAgent
