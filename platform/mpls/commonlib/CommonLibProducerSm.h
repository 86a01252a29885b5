#pragma once
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace CommonLibMemtab {
using Lumo::Ptr;

// Publishes an agent's own binding tables in shared memory, the reverse of CommonLibConsumerSm, and notes there when
// the labels of each binding last changed. A change of one binding is repeated within its notice. What is there at the
// start comes in slices of the event loop, and what the shared table holds beyond that goes after it, as does the table
// of a peer that goes whole. The end withdraws everything, unless a successor has taken over.
class CommonLibProducerSm final : public Kiv::StateMachine {
 public:
  // Without tables there are no bindings: the machine only withdraws what it finds. While the gate is closed the
  // tables are still being filled, and what the machine has found stays.
  CommonLibProducerSm(Ptr<const Mpls::LabelBindingTable> localLbt, Ptr<const Mpls::LabelBindingTableColl> peerLbtColl,
                      Ptr<LabelBindingTable> memtabLbt, const Ptr<Zok::TaskScheduler>& scheduler,
                      Ptr<Zok::SweepGate> sweepGate = nullptr);

 private:
  void handleInitialized() override;
  void handleDelete() override;
  void sweep();
  // For a binding or a table that is there or has gone: looks again at all that it says.
  void handleLocalBinding(const Mpls::FecLabelSet& binding);
  void handlePeerBinding(const Mpls::RouterId& router, const Mpls::FecLabelSet& binding);
  void handlePeerTable(const Ptr<const Mpls::LabelBindingTable>& table);
  // Each makes what is published under the key equal to the tables as they stand.
  void handleLocalLabel(const LocalLbtLabelKey& label);
  void handlePeerLabel(const PeerLbtLabelKey& label);
  void handleLocalFec(const Mpls::FwdEqvClass& fec);
  void handlePeerFec(const RouterIdFecKey& key);

  const Ptr<const Mpls::LabelBindingTable> local_;
  const Ptr<const Mpls::LabelBindingTableColl> peers_;
  const Ptr<LabelBindingTable> shared_;
  Zok::SweepTimer sweepTimer_;
  Zok::WalkQueue walks_;
};

}  // namespace CommonLibMemtab
