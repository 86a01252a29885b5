/*
 * Creates the shared state on first use; writerState must hold nothing but an LfibWriterState.
 */
#include "platform/mpls/writer/LfibWriterState.h"

namespace Mpls {

LfibWriterState& LfibWriterState::of(const Lumo::Ptr<LfibStatus>& lfib) {
  if (!lfib->writerState) lfib->writerState = Lumo::make<LfibWriterState>();
  return static_cast<LfibWriterState&>(*lfib->writerState);
}

}  // namespace Mpls
