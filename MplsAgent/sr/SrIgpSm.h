#pragma once
#include "MplsAgent/sr/SrInputs.h"
#include "platform/kiv/Machines.h"
#include "platform/kiv/Rerun.h"

namespace MplsAgent {

// Segment routing of one IGP. It is set up while MPLS is on and the IGP's status names this router: a context with
// empty tables is made, the machines that fill them start, and last the context enters the SrContext. When MPLS goes
// off or the status no longer names this router, the context leaves the SrContext first, then the machines end. The
// tables are not emptied: each is freed with its last reader, and the next set-up makes new ones. So a machine that
// hears of the change late can't take the new tables for the old.
class SrIgpSm final : public Kiv::StateMachine {
 public:
  SrIgpSm(const SrIgpMplsSource& igp, Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus, SrInputs inputs);

  const Ptr<const Mpls::SegmentRouting::Status>& srCorestoreStatus() const { return srCorestoreStatus_; }

 private:
  void handleInitialized() override;
  void handleDelete() override;
  void handleProtocolAgentModel();
  void computeProtocolStatus();
  void handleProtocolStatus();
  void setupSrCtx();
  void setupLbt(Zonet::AddressFamily af);
  void setupTunnelTables();
  void cleanupSrCtx();
  void setupSrProxySegDefaultPopCtx();
  void cleanupSrProxySegDefaultPopCtx();

  const SrIgpMplsSource& igp_;
  const std::string igpName_;
  const Ptr<const Mpls::SegmentRouting::Status> srCorestoreStatus_;
  const SrInputs inputs_;
  const Ptr<const Memtab::SegmentRouting::Status> srMemtabStatus_;
  const Ptr<Memtab::SegmentRouting::ProtectedSegment> srProtectedSegment_;
  Kiv::Rerun rerun_;
  bool modelChanged_ = false;  // the ProtocolAgentModel has changed: the context has to be made anew
  // srIgpCtx_ is null and machines_ is empty while segment routing is not set up. proxyMachines_ is empty also while
  // srProxySegDefaultPop is off.
  Ptr<SrIgpContext> srIgpCtx_;
  Kiv::Machines machines_, proxyMachines_;
};

}  // namespace MplsAgent
