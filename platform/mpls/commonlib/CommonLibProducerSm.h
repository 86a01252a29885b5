#pragma once
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/zok/Backlog.h"
#include "platform/zok/SweepTimer.h"
#include "platform/zok/WalkQueue.h"

namespace CommonLibMemtab {
using Lumo::Ptr;

// Publishes an agent's own binding tables in shared memory, the reverse of CommonLibConsumerSm, and notes there when
// each binding last got a label. A change of one binding is published within its notice. At its start the machine
// publishes the bindings that are there, in slices of the event loop, and then withdraws what an earlier run has left
// in the shared table. When the whole table of a peer goes, its bindings are withdrawn in slices too. The end withdraws
// everything, unless a successor has taken over.
class CommonLibProducerSm final : public Kiv::StateMachine {
 public:
  // Null tables count as empty: the machine then only withdraws what an earlier run has left. Machines that are still
  // filling the tables count their work in `filling`. The withdrawal waits until the gate is open, and then until that
  // work is done, or for a minute.
  CommonLibProducerSm(Ptr<const Mpls::LabelBindingTable> localLbt, Ptr<const Mpls::LabelBindingTableColl> peerLbtColl,
                      Ptr<LabelBindingTable> memtabLbt, const Ptr<Zok::TaskScheduler>& scheduler,
                      Ptr<Zok::SweepGate> sweepGate = nullptr, Ptr<const Zok::Backlog> filling = nullptr);

 private:
  void handleInitialized() override;
  void handleDelete() override;
  void sweep();
  // Publish or withdraw all entries of a binding or a table, which may have gone.
  void handleLocalBinding(const Mpls::FecLabelSet& binding);
  void handlePeerBinding(const Mpls::RouterId& router, const Mpls::FecLabelSet& binding);
  void handlePeerTable(const Ptr<const Mpls::LabelBindingTable>& table);
  // Each makes what is published under the key equal to what local_ and peers_ hold now.
  void handleLocalLabel(const LocalLbtLabelKey& label);
  void handlePeerLabel(const PeerLbtLabelKey& label);
  void handleLocalFec(const Mpls::FwdEqvClass& fec);
  void handlePeerFec(const RouterIdFecKey& key);

  const Ptr<const Mpls::LabelBindingTable> local_;
  const Ptr<const Mpls::LabelBindingTableColl> peers_;
  const Ptr<LabelBindingTable> shared_;
  const Ptr<const Zok::Backlog> filling_;
  Zok::SweepTimer sweepTimer_;
  uint32_t fillingChecks_ = 0;
  Zok::WalkQueue walks_;
};

}  // namespace CommonLibMemtab
