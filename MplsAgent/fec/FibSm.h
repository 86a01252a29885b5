#pragma once
#include <set>

#include "MplsAgent/fec/FibReader.h"
#include "MplsAgent/state/FecConfigMap.h"
#include "platform/zok/ReviewQueue.h"
#include "platform/zok/WalkQueue.h"

// Next hops from the FIB, for the label sources that follow an IGP's routes.
//
// A FEC that comes, goes or gets another route is put into a queue, where it waits 0.1 s for more of the same. Its
// review notes adjacency and metric in the FecConfig, and files the FEC under the adjacency in the FecIdInfoTable. From
// there the vias go one of two ways:
// - FibSm copies them into the FecConfig, for FecConfigSm. A changed adjacency queues all its FECs.
// - FibFecIdInfoSm keeps them once, in the adjacency's record, for FecConfigCreationSm. A changed adjacency is read at
//   once, and touches no FecConfig.
//
// An adjacency that is missing, or has no valid via, changes no vias: the FIB is in the middle of a change, and either
// the adjacency or another route will follow. Nor is a FEC reviewed while the IGP holds its route back.
//
// A FEC with a TI-LFA tunnel keeps its label routes from the change of its route until its review
// (deferProtectedFecProcessing). Label routes made in between would have no tunnel, and still lead to the failed link.

namespace MplsAgent {

// When FibSm ends, the FecConfigs and the FecIdInfoTable stay as they are.
class FibSm : public Kiv::StateMachine {
 public:
  FibSm(const Ptr<Zok::TaskScheduler>& scheduler, Ptr<FecConfigMap> fecConfigMap, FibReader fib,
        Ptr<FecIdInfoTable> fecIdInfoTable);

 protected:
  using Fec = Mpls::FwdEqvClass;
  using FecId = Memtab::Fib::FecId;

  // Updates the FEC's vias from the adjacency of its route. FibSm has already written that adjacency and the route's
  // metric into the FecConfig; oldFecId and oldMetricPref are the values that the FecConfig had before.
  virtual void doUpdateFecVias(FecConfig& fecConfig, FecId oldFecId, const Routing::MetricPref& oldMetricPref);
  // The adjacency has come or changed.
  virtual void handleFwdingStatusChange(FecId fecId);
  static void fecChangeNumBump(FecConfig& fecConfig);

  const FibReader fib_;
  const Ptr<FecIdInfoTable> fecIdInfoTable_;

 private:
  void handleInitialized() override;
  void handleFibAdj(const Memtab::Fib::AdjacencyTable& table, FecId fecId);
  void handleSrRoute(const Zonet::IpGenPrefix& prefix, bool wasPopAndLookup);
  void handleOtherAlgorithms(const Zonet::IpGenPrefix& prefix);
  void handleGenFibRoute(const Fec& fec);
  void processRoute(const Fec& fec);
  void handleFec(FecConfig& fecConfig);

  const Ptr<FecConfigMap> fecConfigMap_;
  std::set<uint8_t> algorithms_;  // the algorithms, other than 0, of the FECs reviewed so far
  Zok::WalkQueue start_;
  Zok::ReviewQueue<Fec> routeReview_;
};

}  // namespace MplsAgent
