#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// A label source that is switched on, and the LFIB of its own that its producer writes. The LFIB lies in this agent's
// memory.
class LfibInstance final : public Kiv::Entity {
 public:
  explicit LfibInstance(Mpls::LFib::Source source) : source_(source) {}

  KIV_KEY(Mpls::LFib::Source, source)

 public:
  const Ptr<Mpls::LfibStatus>& memtabLfib() const { return memtabLfib_; }

 private:
  const Ptr<Mpls::LfibStatus> memtabLfib_ = Lumo::make<Mpls::LfibStatus>();
};

}  // namespace MplsAgent
