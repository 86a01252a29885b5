#pragma once
#include "MplsAgent/state/LfibGenTraits.h"
#include "MplsAgent/state/MplsGrState.h"
#include "MplsAgent/state/SrContext.h"
#include "platform/fib/RouteStatus.h"
#include "platform/kiv/Machines.h"
#include "platform/memtab/ReadyLatch.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"

// The first link of a producer's chain (see GracefulRestartSm.h): whether what other agents publish for it is back.
namespace MplsAgent {

// Marks an input as ready when, after a stage has started, its collections have settled and this agent has no work left
// on reading them. Before the stage, a collection may only seem settled because its writer has not come yet.
class InputReadySm : public Kiv::StateMachine {
 protected:
  enum class From { tunnelTablesReady, systemLfibReady };
  using Collections = std::vector<KivMemtab::ReadyLatch::Collection>;
  using Backlogs = std::vector<Ptr<const Zok::Backlog>>;  // null counts as empty

  InputReadySm(Ptr<const MplsGrState> grState, From stage, Collections collections, Backlogs backlogs,
               std::function<void()> mark);

 private:
  void handleInitialized() override { handleStage(); }
  void handleStage();
  void maybeMarkInputReady();

  const Ptr<const MplsGrState> grState_;
  const From stage_;
  const Collections collections_;
  const Backlogs backlogs_;
  std::function<void()> mark_;  // null once it has been called
  bool settled_ = false;
  Ptr<KivMemtab::ReadyLatch> latch_;
};

// Sets a producer's inputReady when the LFIB that another agent makes for it has settled.
class LfibStatusGrSm final : public InputReadySm {
 public:
  LfibStatusGrSm(Ptr<const MplsGrState> grState, const Mpls::LfibStatus& lfibInput,
                 const Ptr<Mpls::LfibProducerGrState>& lfibGrState);
};

// Sets LDP's inputReady when LDP's binding tables have settled and are imported.
class MplsGrLdpInputReadySm final : public InputReadySm {
 public:
  MplsGrLdpInputReadySm(Ptr<const MplsGrState> grState, const CommonLibMemtab::LabelBindingTable& bindings,
                        Ptr<const Zok::Backlog> importBacklog, const Ptr<Mpls::LibProducerGrState>& ldpGrState);
};

// Sets the inputReady of one of an IGP's sources when the IGP's segments have settled and the source's bindings are
// built from them.
class MplsGrSrInputReadySm final : public InputReadySm {
 public:
  MplsGrSrInputReadySm(Ptr<const MplsGrState> grState, const SrIgpContext& igp,
                       const Ptr<Mpls::LibProducerGrState>& srGrState);
};

// For a source that stitches two protocols: it has its input when the sources of both protocols have theirs. The three
// may be switched on in any order.
class MplsGrStitchingInputReadySm final : public Kiv::StateMachine {
 public:
  MplsGrStitchingInputReadySm(Ptr<const MplsGrState> grState, Ptr<Mpls::LibProducerGrState> producer);

 private:
  void handleInitialized() override { maybeMarkInputReady(); }
  void maybeMarkInputReady();
  bool hasInput(LabelProtocol protocol) const;

  const Ptr<const MplsGrState> grState_;
  const Ptr<Mpls::LibProducerGrState> producer_;
};

// Sets routeStatusReady when the FIB's IPv4 routes have settled, and forwardingStatusReady when its adjacencies have.
// The tables that hold only IPv6 are not waited for.
class MemtabFibReadySm final : public Kiv::StateMachine {
 public:
  MemtabFibReadySm(Ptr<MplsGrState> grState, Ptr<const Memtab::Fib::RouteTable> routeStatus,
                   const Memtab::Fib::Adjacencies& adjacencies);

 private:
  void handleInitialized() override;

  const Ptr<MplsGrState> grState_;
  const Ptr<const Memtab::Fib::RouteTable> routeStatus_;
  Ptr<const Memtab::Fib::AdjacencyTable> forwardingStatus_;
  Kiv::Machines latches_;
};

}  // namespace MplsAgent
