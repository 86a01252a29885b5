/*
 * Publishes the agent's binding tables in the shared table. Handlers get a key, look up its
 * current state in local_ or peers_, and write or delete the shared entries to match, so one set
 * of handlers serves notices, the copy at the start and the sweep. The start copies what the agent
 * has; the sweep then walks the shared table itself, to delete entries that the agent doesn't
 * have. At the end the shared table is cleared unless replaced() holds.
 */
#include "platform/mpls/commonlib/CommonLibProducerSm.h"

#include <chrono>

namespace CommonLibMemtab {
namespace {

using Mpls::FecLabelSet;
using Mpls::FwdEqvClass;
using Mpls::RouterId;
using Peers = Mpls::LabelBindingTableColl;
using Shared = LabelBindingTable;
using Table = Mpls::LabelBindingTable;

// While the filling isn't done, sweep() puts itself off 599 times and goes on at the 600th check,
// so it waits about 599 times 0.1 s, roughly a minute.
constexpr Zok::Seconds kFillingCheck = 0.1;
constexpr uint32_t kMostFillingChecks = 600;

double currentTimeUtc() {
  return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
}

template <class Attribute>
void presentIs(Shared& shared, const typename Attribute::Before& entry, bool present) {
  if (present)
    Attribute::is(shared, entry);
  else
    Attribute::del(shared, entry.key());
}

}  // namespace

// Missing input tables become empty ones, which makes the sweep remove the entries that have no
// source. shared_ is used without a test and must not be null.
CommonLibProducerSm::CommonLibProducerSm(Ptr<const Table> localLbt, Ptr<const Peers> peerLbtColl, Ptr<Shared> memtabLbt,
                                         const Ptr<Zok::TaskScheduler>& scheduler, Ptr<Zok::SweepGate> sweepGate,
                                         Ptr<const Zok::Backlog> filling)
    : local_(localLbt ? std::move(localLbt) : Lumo::make<Table>()),
      peers_(peerLbtColl ? std::move(peerLbtColl) : Lumo::make<Peers>()),
      shared_(std::move(memtabLbt)),
      filling_(std::move(filling)),
      sweepTimer_(this, scheduler, std::move(sweepGate), "CommonLibProducerSweep", [this] { sweep(); }),
      walks_(this, scheduler, "CommonLibProducerSm") {
  using Binding = Table::bindingAttr;
  const auto localFec = [this](const FwdEqvClass& fec) { handleLocalFec(fec); };
  watch<Table::filteredFecAttr>(local_, localFec);
  watch<Binding, FecLabelSet::useEntropyLabelAttr>(local_, localFec);
  watch<Binding, FecLabelSet::fecLabelSetFlagsAttr>(local_, localFec);
  watch<Binding, FecLabelSet::mplsLsAttr>(local_, [this](auto& fec, auto& stack) { handleLocalLabel({fec, stack}); });
  // A new binding appears empty, and the watches above report its contents. A removed one is no
  // longer in the table, so its stacks are read from the object itself; the handlers then find no
  // binding and delete the entries.
  watch<Binding>(local_, [this](const FwdEqvClass&, const FecLabelSet* gone) {
    if (gone) handleLocalBinding(*gone);
  });

  using Peer = Peers::bindingTableAttr;
  const auto peerFec = [this](const RouterId& router, const FwdEqvClass& fec) { handlePeerFec({router, fec}); };
  watch<Peer, Table::filteredFecAttr>(peers_, peerFec);
  watch<Peer, Binding, FecLabelSet::useEntropyLabelAttr>(peers_, peerFec);
  watch<Peer, Binding, FecLabelSet::mplsLsAttr>(peers_, [this](auto& router, auto& fec, auto& stack) {
    handlePeerLabel({router, fec, stack});
  });
  watch<Peer, Binding>(peers_, [this](const RouterId& router, const FwdEqvClass&, const FecLabelSet* gone) {
    if (gone) handlePeerBinding(router, *gone);
  });
  // The removed table is held by a Ptr, since its walks run in later slices.
  watch<Peer>(peers_, [this](const RouterId&, const Table* gone) {
    if (gone) handlePeerTable(Ptr<const Table>(gone));
  });
}

void CommonLibProducerSm::handleInitialized() {
  walks_.add(local_->filteredFec(), [this](const auto& filtered) { handleLocalFec(filtered.k); });
  walks_.add(local_->binding(), [this](const FecLabelSet& binding) { handleLocalBinding(binding); });
  for (const Table& table : peers_->bindingTable()) handlePeerTable(Ptr<const Table>(&table));
  sweepTimer_.start(0);
}

void CommonLibProducerSm::sweep() {
  // Until the agent's tables are filled, a shared label may look stale just because its binding
  // hasn't arrived. Sweeping then would withdraw it and publish it again soon after.
  if (filling_ && !filling_->empty() && ++fillingChecks_ < kMostFillingChecks) return sweepTimer_.start(kFillingCheck);
  walks_.add(shared_->localLbtLabel(), [this](const auto& label) { handleLocalLabel(label); });
  walks_.add(shared_->peerLbtLabel(), [this](const auto& label) { handlePeerLabel(label); });
  const auto localFec = [this](const auto& entry) { handleLocalFec(entry.key()); };
  walks_.add(shared_->localLbtFilteredFec(), localFec);
  walks_.add(shared_->localLbtUseEntropyLabel(), localFec);
  walks_.add(shared_->localLbtFecLabelSetFlags(), localFec);
  walks_.add(shared_->localLbtLastUpdate(), localFec);
  const auto peerFec = [this](const auto& entry) { handlePeerFec(entry.key()); };
  walks_.add(shared_->peerLbtFilteredFec(), peerFec);
  walks_.add(shared_->peerLbtUseEntropyLabel(), peerFec);
  walks_.add(shared_->peerLbtLastUpdate(), peerFec);
}

void CommonLibProducerSm::handleDelete() {
  if (replaced()) return;
  shared_->localLbtLabelDelAll();
  shared_->localLbtFilteredFecDelAll();
  shared_->localLbtUseEntropyLabelDelAll();
  shared_->localLbtFecLabelSetFlagsDelAll();
  shared_->localLbtLastUpdateDelAll();
  shared_->peerLbtLabelDelAll();
  shared_->peerLbtFilteredFecDelAll();
  shared_->peerLbtUseEntropyLabelDelAll();
  shared_->peerLbtLastUpdateDelAll();
}

void CommonLibProducerSm::handleLocalBinding(const FecLabelSet& binding) {
  // The FEC's flags are written before its labels, so that a reader woken by a label finds them.
  handleLocalFec(binding.fec());
  for (const auto& stack : binding.mplsLs()) handleLocalLabel({binding.fec(), stack});
}

void CommonLibProducerSm::handlePeerBinding(const RouterId& router, const FecLabelSet& binding) {
  handlePeerFec({router, binding.fec()});
  for (const auto& stack : binding.mplsLs()) handlePeerLabel({router, binding.fec(), stack});
}

void CommonLibProducerSm::handlePeerTable(const Ptr<const Table>& table) {
  // The table supplies just the keys. The handlers look the router up in peers_ again, so if a new
  // table has taken this one's place by the time a step runs, the entries it still backs are kept.
  walks_.add(table->filteredFec(), [this, table](const auto& entry) { handlePeerFec({table->routerId(), entry.k}); });
  walks_.add(table->binding(), [this, table](const auto& binding) { handlePeerBinding(table->routerId(), binding); });
}

// The time is written before the label, so that the readers who wait for the label find the time in place.
void CommonLibProducerSm::handleLocalLabel(const LocalLbtLabelKey& label) {
  // A label already published with its time is left alone, so a restart doesn't renew the time or
  // wake readers. The time is kept per FEC: if 200 joins a published 100, the time is renewed for
  // both.
  const auto binding = local_->binding(label.fec);
  if (!binding || !binding->mplsLsHas(label.stack)) {
    shared_->localLbtLabelDel(label);
  } else if (!shared_->localLbtLabelHas(label) || !shared_->localLbtLastUpdateHas(label.fec)) {
    shared_->localLbtLastUpdateIs({label.fec, currentTimeUtc()});
    shared_->localLbtLabelIs(label);
  }
}

void CommonLibProducerSm::handlePeerLabel(const PeerLbtLabelKey& label) {
  const auto binding = peers_->binding(label.routerId, label.fec);
  if (!binding || !binding->mplsLsHas(label.stack)) {
    shared_->peerLbtLabelDel(label);
  } else if (!shared_->peerLbtLabelHas(label) || !shared_->peerLbtLastUpdateHas({label.routerId, label.fec})) {
    shared_->peerLbtLastUpdateIs({{label.routerId, label.fec}, currentTimeUtc()});
    shared_->peerLbtLabelIs(label);
  }
}

void CommonLibProducerSm::handleLocalFec(const FwdEqvClass& fec) {
  const auto binding = local_->binding(fec);
  const Mpls::FecLabelSetFlags flags = binding ? binding->fecLabelSetFlags() : Mpls::FecLabelSetFlags();
  // A filter stored as false counts as none, and flags that are all unset get no entry.
  presentIs<Shared::localLbtFilteredFecAttr>(*shared_, {fec}, local_->filteredFec(fec));
  presentIs<Shared::localLbtUseEntropyLabelAttr>(*shared_, {fec}, binding && binding->useEntropyLabel());
  presentIs<Shared::localLbtFecLabelSetFlagsAttr>(*shared_, {fec, flags}, bool(flags));
  // The time goes with the binding, not with a single label: when 100 is withdrawn and 200
  // remains, it stays as it was.
  if (!binding) shared_->localLbtLastUpdateDel(fec);
}

void CommonLibProducerSm::handlePeerFec(const RouterIdFecKey& key) {
  // A peer can have a filter without a binding, or no table at all, so the two are tested apart.
  const auto table = peers_->bindingTable(key.routerId);
  const auto binding = table ? table->binding(key.fec) : nullptr;
  presentIs<Shared::peerLbtFilteredFecAttr>(*shared_, key, table && table->filteredFec(key.fec));
  presentIs<Shared::peerLbtUseEntropyLabelAttr>(*shared_, key, binding && binding->useEntropyLabel());
  if (!binding) shared_->peerLbtLastUpdateDel(key);
}

}  // namespace CommonLibMemtab
