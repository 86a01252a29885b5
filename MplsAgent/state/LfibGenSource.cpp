/*
 * Gives the FEC configuration map the same source number as its owner.
 */
#include "MplsAgent/state/LfibGenSource.h"

namespace MplsAgent {

LfibGenSource::LfibGenSource(Mpls::LFib::Source source) : source_(source) { fecConfigMap_->sourceIs(source); }

}  // namespace MplsAgent
