#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/mpls/lfib/LfibStatus.h"

namespace MplsAgent {

// A label source that is switched on, and an LFIB in this agent's memory, into which this agent's machines write the
// source's routes. It stays empty when another agent makes the source's LFIB.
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
