#pragma once
#include "MplsAgent/agent/LabelProtocols.h"
#include "MplsAgent/state/LfibGenSource.h"
#include "platform/mpls/status/LibProducerGrState.h"

namespace MplsAgent {

// The tables on which the machines of a bundle are built. When one is exchanged, LabelSources builds the bundle anew.
struct LfibGenInputs {
  bool operator==(const LfibGenInputs&) const = default;

  ProtocolTables local, peer;  // of the two protocols in the source's row
};

// Fills a new bundle as its source's row in LfibGenTraits says: its configuration, then its machines, which write
// `lfib`. grState is null where no graceful restart waits for the source.
void lfibGenSourceSetupAlt(LfibGenSource& bundle, const RootContext& ctx, const LfibGenInputs& inputs,
                           const Ptr<Mpls::LfibStatus>& lfib, const Ptr<Mpls::LibProducerGrState>& grState);

}  // namespace MplsAgent
