#pragma once
#include "platform/memtab/Table.h"
#include "platform/mpls/bindings/FecLabelSet.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/protocols/LdpIdentifier.h"

// How a label protocol publishes its bindings in shared memory. A label is bound while it has an entry in localLbtLabel
// or peerLbtLabel. The other tables may have entries for a FEC before it has a label. For the agent that uses the
// labels, a CommonLibConsumerSm copies all but localLbtAdvertisedTo and the times into an Mpls::LabelBindingTable.
namespace CommonLibMemtab {

// Neighbouring FECs mostly have neighbouring labels. The difference between the label and the FEC's hash is then the
// same for all of them, and they get neighbouring places in the table. The difference is scrambled, because with the
// plain sum a peer could make all its entries collide, by labels that fall as its FECs rise.
inline size_t hashOf(const Mpls::FwdEqvClass& fec, const Mpls::MplsDynamicLabelStack& stack) {
  const size_t place = fec.hash();
  return place + (stack.size() == 1 ? Kiv::mixHash(0, stack.top().value() - place) : stack.hash());
}
// This router takes packets of the FEC under this label stack, perhaps under others too.
struct LocalLbtLabelKey {
  Mpls::FwdEqvClass fec;
  Mpls::MplsDynamicLabelStack stack;
  KIV_FIELDS(CommonLibMemtab::LocalLbtLabelKey, fec, stack)
  const LocalLbtLabelKey& key() const { return *this; }
  size_t hash() const { return hashOf(fec, stack); }
};

struct FecEntry {
  Mpls::FwdEqvClass fec;
  KIV_FIELDS(CommonLibMemtab::FecEntry, fec)
  const Mpls::FwdEqvClass& key() const { return fec; }
};

struct LocalLbtFecLabelSetFlagsEntry {
  Mpls::FwdEqvClass fec;
  Mpls::FecLabelSetFlags flags;
  KIV_FIELDS(CommonLibMemtab::LocalLbtFecLabelSetFlagsEntry, fec, flags)
  const Mpls::FwdEqvClass& key() const { return fec; }
};

// A peer takes packets of the FEC under this label stack.
struct PeerLbtLabelKey {
  Mpls::RouterId routerId;
  Mpls::FwdEqvClass fec;
  Mpls::MplsDynamicLabelStack stack;
  KIV_FIELDS(CommonLibMemtab::PeerLbtLabelKey, routerId, fec, stack)
  const PeerLbtLabelKey& key() const { return *this; }
  size_t hash() const { return Kiv::mixHash(0, routerId.hash()) + hashOf(fec, stack); }
};

struct RouterIdFecKey {
  Mpls::RouterId routerId;
  Mpls::FwdEqvClass fec;
  KIV_FIELDS(CommonLibMemtab::RouterIdFecKey, routerId, fec)
  const RouterIdFecKey& key() const { return *this; }
  size_t hash() const { return Kiv::mixHash(0, routerId.hash()) + fec.hash(); }
};

// The router that a FEC's label has been advertised to.
struct LdpIdentifierFecKey {
  Ldp::LdpIdentifier ldpId;
  Mpls::FwdEqvClass fec;
  KIV_FIELDS(CommonLibMemtab::LdpIdentifierFecKey, ldpId, fec)
  const LdpIdentifierFecKey& key() const { return *this; }
  size_t hash() const { return Kiv::mixHash(0, Mpls::RouterId{.rtrIdValue = ldpId.lsrId}.hash()) + fec.hash(); }
};

// When a binding last got a label, in seconds of UTC.
struct LocalLbtLastUpdateEntry {
  Mpls::FwdEqvClass fec;
  double lastUpdate = 0;
  KIV_FIELDS(CommonLibMemtab::LocalLbtLastUpdateEntry, fec, lastUpdate)
  const Mpls::FwdEqvClass& key() const { return fec; }
};

struct PeerLbtLastUpdateEntry {
  RouterIdFecKey binding;
  double lastUpdate = 0;
  KIV_FIELDS(CommonLibMemtab::PeerLbtLastUpdateEntry, binding, lastUpdate)
  const RouterIdFecKey& key() const { return binding; }
};

class LabelBindingTable final : public Kiv::Entity {
  KIV_TABLE(LocalLbtLabelKey, localLbtLabel)
  KIV_TABLE(LdpIdentifierFecKey, localLbtAdvertisedTo)
  // FECs that the protocol's filters keep out of label forwarding.
  KIV_TABLE(FecEntry, localLbtFilteredFec)
  // FECs whose packets may carry an entropy label.
  KIV_TABLE(FecEntry, localLbtUseEntropyLabel)
  KIV_TABLE(LocalLbtFecLabelSetFlagsEntry, localLbtFecLabelSetFlags)
  KIV_TABLE(LocalLbtLastUpdateEntry, localLbtLastUpdate)

  KIV_TABLE(PeerLbtLabelKey, peerLbtLabel)
  KIV_TABLE(RouterIdFecKey, peerLbtFilteredFec)
  KIV_TABLE(RouterIdFecKey, peerLbtUseEntropyLabel)
  KIV_TABLE(PeerLbtLastUpdateEntry, peerLbtLastUpdate)
};

}  // namespace CommonLibMemtab
