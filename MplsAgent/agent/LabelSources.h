#pragma once
#include <map>

#include "MplsAgent/agent/LfibNumbers.h"
#include "MplsAgent/agent/RootContext.h"
#include "MplsAgent/state/LfibGenSource.h"
#include "MplsAgent/state/MplsGrState.h"

namespace MplsAgent {

// What label sources depend on.
struct ProtocolStatus {
  bool mplsEnabled = false;  // MPLS routing is configured
  bool ldpEnabled = false;   // LDP runs in some VRF
  bool bgpEnabled = false;   // BGP has peers in the default VRF
  bool srTeEnabled = false;  // there are segment-routing policies
};

bool lfibSourceEnabled(Mpls::LFib::Source source, const ProtocolStatus& protocols);

// Switches the label sources on and off, and nobody else does.
//
// A source that is on has an LFIB that takes part in the merge. Other agents make some of them. The others are this
// agent's own: each has an instance in Status, which holds the LFIB. Where the LFIB is made from label bindings, the
// source also has a bundle: its inputs, and the machines between them and the LFIB (lfibGenSourceSetupAlt). When a
// source goes off, everything that belongs to it goes at once.
class LabelSources {
 public:
  using Source = Mpls::LFib::Source;

  LabelSources(Kiv::Ptr<const RootContext> context, Kiv::Ptr<MplsGrState> grState);

  // Brings all sources in line with the protocols. Sources that stay on are left alone. Not to be called from inside
  // itself, as by a reaction to what it does.
  void lfibGenSourceSetup(const ProtocolStatus& protocols);

  const Kiv::Ptr<LfibGenSourceColl>& lfibGenSourceColl() const { return lfibGenSourceColl_; }

 private:
  void switchOn(Source source);
  void switchOff(Source source);
  void lfibGenSourceSetupAlt(Source source);
  void labelBindingSetup(Source source, LfibGenConfig& config) const;
  void handleSrTePolicyLfib(const ProtocolStatus& protocols);

  const Kiv::Ptr<const RootContext> ctx_;
  const Kiv::Ptr<MplsGrState> grState_;
  const std::map<Source, Kiv::Ptr<const Mpls::LfibStatus>> lfibsOfOtherAgents_;
  LfibNumbers lfibNumbers_;
  const Kiv::Ptr<LfibGenSourceColl> lfibGenSourceColl_ = Lumo::make<LfibGenSourceColl>("lfibGenSourceColl");
};

}  // namespace MplsAgent
