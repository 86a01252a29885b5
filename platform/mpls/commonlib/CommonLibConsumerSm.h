#pragma once
#include <deque>
#include <functional>

#include "platform/kiv/StateMachine.h"
#include "platform/mpls/bindings/LabelBindingTable.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/zok/WalkQueue.h"

namespace CommonLibMemtab {
using Lumo::Ptr;

// Keeps the agent's own binding tables equal to those that a label protocol publishes: the local one, and one for each
// peer that has a binding or a filtered FEC. A change is copied within its own notice. At its start the machine copies
// what has been published so far, in slices of the event loop, and then removes what the tables held before and the
// protocol doesn't publish. Its end leaves the tables as they are.
//
// Peers times FECs make this the largest table of the system, so the machine keeps no record of its own, and a change
// costs the same however large the tables are.
class CommonLibConsumerSm final : public Kiv::StateMachine {
 public:
  // `memtabLbtColl` is the protocol's table in shared memory; null means that there are no bindings. A protocol may
  // have a second table, `peerMemtabLbtColl`, of which only the entries for peers count. An entry for a peer holds
  // while either table has it.
  CommonLibConsumerSm(Ptr<const LabelBindingTable> memtabLbtColl, Ptr<Mpls::LabelBindingTable> localLbt,
                      Ptr<Mpls::LabelBindingTableColl> peerLbtColl, Ptr<Zok::TaskScheduler> scheduler,
                      Ptr<const LabelBindingTable> peerMemtabLbtColl = nullptr);

 private:
  // Calls a handler for each change of the attribute. The readers of this machine's output may change its input inside
  // their notices. Such a change waits in waiting_ until the handler under way has returned, so that no handler runs
  // inside another.
  template <class Attribute>
  void handle(const Ptr<const LabelBindingTable>& table,
              void (CommonLibConsumerSm::*handler)(const typename Attribute::Key&));
  // Calls a handler for each member of the attribute, in slices.
  template <class Attribute>
  void repeat(const LabelBindingTable& table, void (CommonLibConsumerSm::*handler)(const typename Attribute::Key&));
  // Whether shared_ or sharedOfPeers_ has the key.
  template <class Attribute>
  bool isSaid(const typename Attribute::Key& key) const;
  template <class Members, class Step>
  void walk(const Members& members, Step step);
  template <class Reaction>
  void react(Reaction reaction);

  void handleInitialized() override;
  void handleLocalLabel(const LocalLbtLabelKey& label);
  void handlePeerLabel(const PeerLbtLabelKey& label);
  // Copies what is published of a binding besides its labels: useEntropyLabel and, for a local binding,
  // fecLabelSetFlags.
  void describe(Mpls::FecLabelSet& binding) const;
  void describe(Mpls::FecLabelSet& binding, const Mpls::RouterId& peer) const;
  void handleLocalDescription(const Mpls::FwdEqvClass& fec);
  void handlePeerDescription(const RouterIdFecKey& key);
  void handleLocalFilter(const Mpls::FwdEqvClass& fec);
  void handlePeerFilter(const RouterIdFecKey& key);
  void removeIfEmpty(const Mpls::LabelBindingTable& table);

  const Ptr<const LabelBindingTable> shared_, sharedOfPeers_;
  const Ptr<Mpls::LabelBindingTable> local_;
  const Ptr<Mpls::LabelBindingTableColl> peers_;
  bool reacting_ = false;
  std::deque<std::function<void()>> waiting_;
  Zok::WalkQueue walks_;
};

}  // namespace CommonLibMemtab
