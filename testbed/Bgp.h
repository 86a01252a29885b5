/*
 * Writes the tables that BGP would publish, so that a test can speak for it. A prefix reaches its
 * vias in two steps, from the prefix to an index and from the index to a via set, and the two are
 * written by separate calls. Nothing here checks that an index in use has a set, so the caller
 * keeps them in step. The methods are const because they change the tables behind the pointers,
 * not the struct.
 */
#pragma once
#include "platform/kiv/Cell.h"
#include "platform/kiv/Dir.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/mpls/viaset/L3ViaSetInfo.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays one of the address families in which BGP has labels.
struct BgpLabels {
  BgpLabels(const Router& router, const std::string& bindingsName, const std::string& viaSetsName)
      : bindings(router.shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/" + bindingsName)),
        prefixes(router.shared<Mpls::PrefixViaSetIndexInfo>("mpls/prefixViaSetIndexInfo/" + viaSetsName)),
        viaSets(router.shared<Mpls::L3ViaSetInfo>("mpls/l3ViaSetInfo/" + viaSetsName)) {}

  void localLabelIs(const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label) const {
    bindings->localLbtLabelIs({fec, {label}});
  }
  // Only the prefix of the FEC goes into this entry, while localLabelIs() stores the whole FEC.
  void viaSetOfIs(const Mpls::FwdEqvClass& fec, Mpls::ViaSetIndex index) const {
    prefixes->prefixViaSetIndexIs({fec.prefix(), index});
  }
  void viaSetIs(Mpls::ViaSetIndex index, std::vector<Mpls::FibVia> vias, Mpls::ViaSetIndex backup = 0) const {
    viaSets->viaSetIs({.viaSetIndex = index, .backupViaSetIndex = backup, .via = std::move(vias)});
  }
  // Such a set has no vias of its own; the flag alone says that the packet is looked up by its IP
  // header.
  void lookupViaSetIs(Mpls::ViaSetIndex index) const { viaSets->viaSetIs({.viaSetIndex = index, .ipLookupVia = true}); }

  const Ptr<CommonLibMemtab::LabelBindingTable> bindings;
  const Ptr<Mpls::PrefixViaSetIndexInfo> prefixes;
  const Ptr<Mpls::L3ViaSetInfo> viaSets;
};

// Plays BGP in the default VRF: labeled unicast and link state.
struct Bgp {
  // Labeled unicast has its bindings under "bgpLu" but its via sets under "bgplu". Both go into
  // the paths as they stand, so the case matters.
  explicit Bgp(const Router& router)
      : lu(router, "bgpLu", "bgplu"),
        ls(router, "bgpLs", "bgpLs"),
        luPeerBindings(router.shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/bgpLuPlbt/1")),
        vrfs(router.central<Kiv::Dir>(Cell::path("routing/bgp/export/vrfBgpPeerInfoStatusEntryTable", 0))) {}

  // Only link state depends on it.
  void hasPeersIs(bool has) const {
    // The existence of the entry is the whole message. An entry that is there already is left
    // alone, so repeating the call with true changes nothing.
    if (!has)
      vrfs->deleteEntity(L3::DEFAULT_NS);
    else if (!hasPeers())
      vrfs->createEntity("Routing::Bgp::BgpPeerInfoStatusEntryTable", L3::DEFAULT_NS);
  }
  bool hasPeers() const { return vrfs->entityPtrHas(L3::DEFAULT_NS); }
  // Of labeled unicast. A peer is known by its next hop.
  void peerLabelIs(const Zonet::IpGenAddr& peer, const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label) const {
    // The router id is derived from the next hop, so the same address has to be given each time to
    // reach the same peer.
    luPeerBindings->peerLbtLabelIs({Mpls::RouterId::fromAddress(peer), fec, {label}});
  }

  const BgpLabels lu, ls;
  const Ptr<CommonLibMemtab::LabelBindingTable> luPeerBindings;
  const Ptr<Kiv::Dir> vrfs;
};

}  // namespace Testbed
