#pragma once
#include <map>

#include "MplsAgent/agent/LfibGenSourceSetup.h"
#include "MplsAgent/state/MplsGrState.h"

namespace MplsAgent {

bool lfibSourceEnabled(Mpls::LFib::Source source, const ProtocolStatus& protocols);

// Switches the label sources on and off, and nobody else does. What a source is stands in its row of LfibGenTraits.
//
// A source that is on has an LFIB that takes part in the merge. Either another agent makes it, or this one, in the
// source's instance in Status. Where the LFIB is made from label bindings, the source also has a bundle: the machines
// between the tables of its protocols (LabelProtocols) and the LFIB (lfibGenSourceSetupAlt). When a source goes off,
// everything that belongs to it goes at once.
class LabelSources {
 public:
  using Source = Mpls::LFib::Source;

  LabelSources(Ptr<const RootContext> context, Ptr<MplsGrState> grState);

  // Brings all sources in line with the protocols. A source that stays on is built anew when one of its protocols has
  // other tables than before; only another intfIpToId is taken up by the machines that run. Must not be called again
  // while it runs, for example by a machine that reacts to a source that comes or goes.
  void lfibGenSourceSetup(const ProtocolStatus& protocols);
  const Ptr<LfibGenSourceColl>& lfibGenSourceColl() const { return lfibGenSourceColl_; }

 private:
  void switchOn(Source source);
  void switchOff(Source source);
  Ptr<const Mpls::LfibStatus> lfibOfOtherAgent(Source source) const;
  void updateBundle(const LfibGenTraits& traits, const ProtocolStatus& protocols);
  Ptr<Mpls::LibProducerGrState> libProducerFor(const LfibGenTraits& traits);
  void handleSrTePolicyLfib(const ProtocolStatus& protocols);

  const Ptr<const RootContext> ctx_;
  const Ptr<MplsGrState> grState_;
  const std::map<Source, Ptr<const Mpls::LfibStatus>> lfibsOfOtherAgents_;
  LabelProtocols labelProtocols_;
  std::map<Source, LfibGenInputs> inputs_;  // of each bundle
  const Ptr<LfibGenSourceColl> lfibGenSourceColl_ = Lumo::make<LfibGenSourceColl>("lfibGenSourceColl");
};

}  // namespace MplsAgent
