#include "platform/mpls/commonlib/CommonLibConsumerSm.h"

namespace CommonLibMemtab {
namespace {

// A binding is there while it has a label.
void removeLabel(Mpls::LabelBindingTable& table, const Mpls::FwdEqvClass& fec,
                 const Mpls::MplsDynamicLabelStack& stack) {
  const auto binding = table.binding(fec);
  if (!binding) return;
  binding->mplsLsDel(stack);
  if (binding->mplsLss() == 0) table.bindingDel(fec);
}

}  // namespace

CommonLibConsumerSm::CommonLibConsumerSm(Ptr<const LabelBindingTable> memtabLbtColl,
                                         Ptr<Mpls::LabelBindingTable> localLbt,
                                         Ptr<Mpls::LabelBindingTableColl> peerLbtColl)
    : shared_(memtabLbtColl ? std::move(memtabLbtColl) : Lumo::make<LabelBindingTable>()),
      local_(std::move(localLbt)),
      peers_(std::move(peerLbtColl)) {
  using Shared = LabelBindingTable;
  using Sm = CommonLibConsumerSm;
  handle<Shared::localLbtLabelAttr>(&Sm::handleLocalLabel);
  handle<Shared::localLbtFilteredFecAttr>(&Sm::handleLocalFilter);
  handle<Shared::localLbtUseEntropyLabelAttr>(&Sm::handleLocalDescription);
  handle<Shared::localLbtFecLabelSetFlagsAttr>(&Sm::handleLocalDescription);
  handle<Shared::peerLbtLabelAttr>(&Sm::handlePeerLabel);
  handle<Shared::peerLbtFilteredFecAttr>(&Sm::handlePeerFilter);
  handle<Shared::peerLbtUseEntropyLabelAttr>(&Sm::handlePeerDescription);
}

template <class Attribute>
void CommonLibConsumerSm::handle(void (CommonLibConsumerSm::*handler)(const typename Attribute::Key&)) {
  watch<Attribute>(shared_, [this, handler](const typename Attribute::Key& key) {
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
  for (; !waiting_.empty(); waiting_.pop_front()) waiting_.front()();
  reacting_ = false;
}

void CommonLibConsumerSm::handleInitialized() {
  react([this] { repeatAll(); });
}

// Looks again at what an earlier run left, then adds what is missing.
void CommonLibConsumerSm::repeatAll() {
  for (auto& binding : local_->binding()) {
    describe(binding);
    for (const auto& stack : binding.mplsLs()) handleLocalLabel({binding.fec(), stack});
  }
  for (const auto& filtered : local_->filteredFec()) handleLocalFilter(filtered.k);
  for (auto& table : peers_->bindingTable()) {
    for (auto& binding : table.binding()) {
      describe(binding, table.routerId());
      for (const auto& stack : binding.mplsLs()) handlePeerLabel({table.routerId(), binding.fec(), stack});
    }
    for (const auto& filtered : table.filteredFec()) handlePeerFilter({table.routerId(), filtered.k});
  }

  for (const auto& label : shared_->localLbtLabel()) addLocalLabel(label);
  for (const auto& filtered : shared_->localLbtFilteredFec()) handleLocalFilter(filtered.fec);
  for (const auto& label : shared_->peerLbtLabel()) addPeerLabel(label);
  for (const auto& filtered : shared_->peerLbtFilteredFec()) handlePeerFilter(filtered);
}

void CommonLibConsumerSm::handleLocalLabel(const LocalLbtLabelKey& label) {
  if (shared_->localLbtLabelHas(label))
    addLocalLabel(label);
  else
    removeLabel(*local_, label.fec, label.stack);
}

void CommonLibConsumerSm::handlePeerLabel(const PeerLbtLabelKey& label) {
  if (shared_->peerLbtLabelHas(label)) {
    addPeerLabel(label);
  } else if (const auto table = peers_->bindingTable(label.routerId)) {
    removeLabel(*table, label.fec, label.stack);
    removeIfEmpty(*table);
  }
}

// The label comes last, so whoever it wakes finds the rest of the binding in place.
void CommonLibConsumerSm::addLocalLabel(const LocalLbtLabelKey& label) {
  const auto binding = local_->bindingIs(label.fec);
  describe(*binding);
  binding->mplsLsIs(label.stack);
}

void CommonLibConsumerSm::addPeerLabel(const PeerLbtLabelKey& label) {
  const auto binding = peers_->bindingTableIs(label.routerId)->bindingIs(label.fec);
  describe(*binding, label.routerId);
  binding->mplsLsIs(label.stack);
}

void CommonLibConsumerSm::handleLocalDescription(const Mpls::FwdEqvClass& fec) {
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
  binding.useEntropyLabelIs(shared_->peerLbtUseEntropyLabelHas({peer, binding.fec()}));
}

void CommonLibConsumerSm::handleLocalFilter(const Mpls::FwdEqvClass& fec) {
  if (shared_->localLbtFilteredFecHas(fec))
    local_->filteredFecIs(fec, true);
  else
    local_->filteredFecDel(fec);
}

void CommonLibConsumerSm::handlePeerFilter(const RouterIdFecKey& key) {
  if (shared_->peerLbtFilteredFecHas(key)) {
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
