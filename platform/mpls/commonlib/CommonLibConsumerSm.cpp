/*
 * Turns each notice about a published entry into a fresh look at the shared tables: a handler gets
 * just a key, reads whether that key is published now, and writes or removes the agent's copy to
 * match. The same handlers thus serve live changes, the first copy and the later review of old
 * entries. Calls pass through react(), which runs them one after another, while walks_ spreads the
 * long walks over the event loop. Peers' entries are looked up in both shared tables, local ones
 * in shared_ alone.
 */
#include "platform/mpls/commonlib/CommonLibConsumerSm.h"

namespace CommonLibMemtab {
namespace {

// A binding without a label is removed.
void removeLabel(Mpls::LabelBindingTable& table, const Mpls::FwdEqvClass& fec,
                 const Mpls::MplsDynamicLabelStack& stack) {
  const auto binding = table.binding(fec);
  if (!binding) return;
  binding->mplsLsDel(stack);
  if (binding->mplsLss() == 0) table.bindingDel(fec);
}

}  // namespace

// A missing shared table is replaced by an empty one, so the handlers need no test for null, and
// the review at the start then removes all old entries. local_ and peers_ are used without a test
// and must not be null.
CommonLibConsumerSm::CommonLibConsumerSm(Ptr<const LabelBindingTable> memtabLbtColl,
                                         Ptr<Mpls::LabelBindingTable> localLbt,
                                         Ptr<Mpls::LabelBindingTableColl> peerLbtColl,
                                         Ptr<Zok::TaskScheduler> scheduler,
                                         Ptr<const LabelBindingTable> peerMemtabLbtColl)
    : shared_(memtabLbtColl ? std::move(memtabLbtColl) : Lumo::make<LabelBindingTable>()),
      sharedOfPeers_(peerMemtabLbtColl ? std::move(peerMemtabLbtColl) : Lumo::make<LabelBindingTable>()),
      local_(std::move(localLbt)),
      peers_(std::move(peerLbtColl)),
      walks_(this, std::move(scheduler), "CommonLibConsumerSm") {
  using Shared = LabelBindingTable;
  using Sm = CommonLibConsumerSm;
  handle<Shared::localLbtLabelAttr>(shared_, &Sm::handleLocalLabel);
  handle<Shared::localLbtFilteredFecAttr>(shared_, &Sm::handleLocalFilter);
  // One handler serves both attributes, since describe() rewrites the two together.
  handle<Shared::localLbtUseEntropyLabelAttr>(shared_, &Sm::handleLocalDescription);
  handle<Shared::localLbtFecLabelSetFlagsAttr>(shared_, &Sm::handleLocalDescription);
  // Only peer attributes are watched here, so local entries in the second table have no effect.
  for (const auto& table : {shared_, sharedOfPeers_}) {
    handle<Shared::peerLbtLabelAttr>(table, &Sm::handlePeerLabel);
    handle<Shared::peerLbtFilteredFecAttr>(table, &Sm::handlePeerFilter);
    handle<Shared::peerLbtUseEntropyLabelAttr>(table, &Sm::handlePeerDescription);
  }
}

template <class Attribute>
void CommonLibConsumerSm::handle(const Ptr<const LabelBindingTable>& table,
                                 void (CommonLibConsumerSm::*handler)(const typename Attribute::Key&)) {
  watch<Attribute>(table, [this, handler](const typename Attribute::Key& key) {
    // The key is captured by value because the call may run after the notice has ended. The
    // handler then acts on what is published at that time, so a label that was added and withdrawn
    // while the call waited is simply removed.
    if (reacting_)
      waiting_.push_back([this, handler, key] { (this->*handler)(key); });
    else
      react([&] { (this->*handler)(key); });
  });
}

template <class Reaction>
void CommonLibConsumerSm::react(Reaction reaction) {
  reacting_ = true;
  reaction();
  // The call under way stays in the deque until it returns. push_back leaves references to deque
  // elements valid, so the call may add more work behind itself. reacting_ stays true until the
  // queue is empty, which keeps the added calls in order.
  for (; !waiting_.empty(); waiting_.pop_front()) waiting_.front()();
  reacting_ = false;
}

template <class Attribute>
void CommonLibConsumerSm::repeat(const LabelBindingTable& table,
                                 void (CommonLibConsumerSm::*handler)(const typename Attribute::Key&)) {
  walk(Attribute::of(table), [this, handler](const auto& member) { (this->*handler)(member.key()); });
}

template <class Attribute>
bool CommonLibConsumerSm::isSaid(const typename Attribute::Key& key) const {
  return Attribute::read(*shared_, key) || Attribute::read(*sharedOfPeers_, key);
}

template <class Members, class Step>
void CommonLibConsumerSm::walk(const Members& members, Step step) {
  // Steps pass through react() too, because what they write can provoke notices just as a live
  // change does.
  walks_.add(members, [this, step](const auto& member) { this->react([&] { step(member); }); });
}

// First copies what the protocol has published, then reviews what local_ and peers_ held before, to remove what is no
// longer published. The local labels are copied after the peers' labels: a new local label makes the label source
// compute the route of its FEC, which needs the peers' labels.
void CommonLibConsumerSm::handleInitialized() {
  using Shared = LabelBindingTable;
  using Sm = CommonLibConsumerSm;
  // Filters go first, so that a label is copied when its FEC's filter is already known.
  repeat<Shared::localLbtFilteredFecAttr>(*shared_, &Sm::handleLocalFilter);
  for (const auto& table : {shared_, sharedOfPeers_})
    repeat<Shared::peerLbtFilteredFecAttr>(*table, &Sm::handlePeerFilter);
  for (const auto& table : {shared_, sharedOfPeers_}) repeat<Shared::peerLbtLabelAttr>(*table, &Sm::handlePeerLabel);
  repeat<Shared::localLbtLabelAttr>(*shared_, &Sm::handleLocalLabel);

  walk(local_->filteredFec(), [this](const auto& filtered) { handleLocalFilter(filtered.k); });
  walk(local_->binding(), [this](const Mpls::FecLabelSet& binding) {
    for (const auto& stack : binding.mplsLs()) handleLocalLabel({binding.fec(), stack});
  });
  for (const Mpls::LabelBindingTable& table : peers_->bindingTable()) {
    // The id is copied because the steps run later, when removeIfEmpty() may have deleted the
    // table.
    const Mpls::RouterId router = table.routerId();
    walk(table.filteredFec(), [this, router](const auto& filtered) { handlePeerFilter({router, filtered.k}); });
    walk(table.binding(), [this, router](const Mpls::FecLabelSet& binding) {
      for (const auto& stack : binding.mplsLs()) handlePeerLabel({router, binding.fec(), stack});
    });
  }
}

// The label is written last: the machines that wait for it then find the binding's flags in place.
void CommonLibConsumerSm::handleLocalLabel(const LocalLbtLabelKey& label) {
  if (!shared_->localLbtLabelHas(label)) return removeLabel(*local_, label.fec, label.stack);
  const auto binding = local_->bindingIs(label.fec);
  describe(*binding);
  binding->mplsLsIs(label.stack);
}

void CommonLibConsumerSm::handlePeerLabel(const PeerLbtLabelKey& label) {
  // A label withdrawn from one table but still in the other takes this branch and stays.
  if (isSaid<LabelBindingTable::peerLbtLabelAttr>(label)) {
    const auto binding = peers_->bindingTableIs(label.routerId)->bindingIs(label.fec);
    describe(*binding, label.routerId);
    binding->mplsLsIs(label.stack);
  } else if (const auto table = peers_->bindingTable(label.routerId)) {
    removeLabel(*table, label.fec, label.stack);
    removeIfEmpty(*table);
  }
}

void CommonLibConsumerSm::handleLocalDescription(const Mpls::FwdEqvClass& fec) {
  // A description without a binding isn't kept here; handleLocalLabel() reads it again when the
  // first label creates the binding.
  if (const auto binding = local_->binding(fec)) describe(*binding);
}

void CommonLibConsumerSm::handlePeerDescription(const RouterIdFecKey& key) {
  const auto table = peers_->bindingTable(key.routerId);
  if (const auto binding = table ? table->binding(key.fec) : nullptr) describe(*binding, key.routerId);
}

void CommonLibConsumerSm::describe(Mpls::FecLabelSet& binding) const {
  binding.useEntropyLabelIs(shared_->localLbtUseEntropyLabelHas(binding.fec()));
  binding.fecLabelSetFlagsIs(shared_->localLbtFecLabelSetFlags(binding.fec()).flags);
}

void CommonLibConsumerSm::describe(Mpls::FecLabelSet& binding, const Mpls::RouterId& peer) const {
  binding.useEntropyLabelIs(isSaid<LabelBindingTable::peerLbtUseEntropyLabelAttr>({peer, binding.fec()}));
}

void CommonLibConsumerSm::handleLocalFilter(const Mpls::FwdEqvClass& fec) {
  if (shared_->localLbtFilteredFecHas(fec))
    local_->filteredFecIs(fec, true);
  else
    local_->filteredFecDel(fec);
}

void CommonLibConsumerSm::handlePeerFilter(const RouterIdFecKey& key) {
  // A filter can create a peer's table that has no binding. Lifting it erases the entry instead of
  // storing false, since removeIfEmpty() counts entries whatever their value.
  if (isSaid<LabelBindingTable::peerLbtFilteredFecAttr>(key)) {
    peers_->bindingTableIs(key.routerId)->filteredFecIs(key.fec, true);
  } else if (const auto table = peers_->bindingTable(key.routerId)) {
    table->filteredFecDel(key.fec);
    removeIfEmpty(*table);
  }
}

void CommonLibConsumerSm::removeIfEmpty(const Mpls::LabelBindingTable& table) {
  if (table.bindings() == 0 && table.filteredFecs() == 0) peers_->bindingTableDel(table.routerId());
}

}  // namespace CommonLibMemtab
