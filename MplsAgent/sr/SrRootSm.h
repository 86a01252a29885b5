#pragma once
#include <map>

#include "MplsAgent/sr/SrInputs.h"
#include "platform/kiv/Dir.h"
#include "platform/kiv/Machines.h"
#include "platform/kiv/Rerun.h"

// Segment routing: from what IS-IS and OSPF publish to label bindings, and to the routes of adjacency segments.
//
// An IGP announces itself with a status at "segmentrouting/<igp>/default", for which SrRootSm keeps an SrIgpSm. While
// that status names this router and MPLS is on, the SrIgpSm has an SrIgpContext set up and entered in the SrContext,
// where the agent's root finds it and switches the IGP's label sources on.
//
// No router signals a label for a prefix segment: it follows from the segment's SID and the router's SRGB (SrLabels).
// SrLocalLabelBindingTableSm works it out for this router, SrPeerLabelBindingTableSm for each router whose labels are
// requested, which the neighbours' always are (SrFibViaRequestSm). They write binding tables like those of LDP, and
// from there a label takes the common road through fec/ and lfibgen/. SrPublishedTablesSm shows the bindings to other
// agents. The label of an adjacency segment is bound to no FEC: SrAdjacencyLfibGenSm writes its route into an LFIB of
// the context, and from there it goes into the merge. tilfa/ finds backups for both kinds of segment.
//
// The IGP publishes in any order. What concerns one segment is as a rule written within its notice; what concerns all
// of them is done in slices, between which anything may change.
namespace MplsAgent {

class SrIgpSm;

// Keeps an SrIgpSm for each IGP that has a status for its default instance. Other instances, other IGPs and entries of
// other types are passed over.
class SrRootSm final : public Kiv::StateMachine {
 public:
  SrRootSm(Ptr<const Kiv::Dir> srCorestoreDir, SrInputs inputs);
  ~SrRootSm() override;

 private:
  void handleInitialized() override;
  void handleSrCorestore();
  void handleSrIgpPath(const SrIgpMplsSource& igp);

  const Ptr<const Kiv::Dir> srCorestoreDir_;
  const SrInputs inputs_;
  // An SrPublishedTablesSm for each IGP, even for one that is off: what an earlier run of the agent has published for
  // that IGP must be withdrawn.
  Kiv::Machines machines_;
  std::map<std::string_view, Ptr<SrIgpSm>> srIgpSm_;
  Kiv::Rerun rerun_;
};

}  // namespace MplsAgent
