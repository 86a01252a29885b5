/*
 * Writes LDP's status and label bindings. The table of neighbours belongs to this struct and is
 * only hung into the status while LDP runs, so neighbours can be entered before a start and
 * outlast a stop. Bindings go straight to their own table, whether LDP runs or not.
 */
#pragma once
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "platform/protocols/LdpStatusColl.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays LDP in the default VRF.
struct Ldp {
  explicit Ldp(const Router& router)
      : status(router.central<::Ldp::LdpStatusColl>("mpls/ldp/ldpStatusColl")),
        bindings(router.shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/ldp")) {}

  // The router n.n.n.n.
  static Mpls::RouterId peer(uint8_t n) { return {.rtrIdValue = {n, n, n, n}}; }

  // Neighbours and bindings stay as they are.
  void runningIs(bool running) const {
    // The entry for the VRF is what says that LDP runs. Every start hangs in the same table, with
    // all neighbours entered so far.
    if (running)
      status->grStatusIs(L3::DEFAULT_NS)->mappingTableIs(neighbours);
    else
      status->grStatusDel(L3::DEFAULT_NS);
  }
  void neighbourIs(const Zonet::IpGenAddr& address, const Mpls::RouterId& router) const {
    // The key is the address, so a router with several addresses needs a call for each.
    neighbours->intfIpToLdpIdIs(address, {.lsrId = router.rtrIdValue});
  }
  void localLabelIs(const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label) const {
    bindings->localLbtLabelIs({fec, {label}});
  }
  void localLabelDel(const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label) const {
    // The label is handed over along with the FEC, so the caller has to remember which one was
    // bound.
    bindings->localLbtLabelDel({fec, {label}});
  }
  void peerLabelIs(const Mpls::RouterId& router, const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label) const {
    bindings->peerLbtLabelIs({router, fec, {label}});
  }
  void peerLabelDel(const Mpls::RouterId& router, const Mpls::FwdEqvClass& fec, Zonet::MplsLabel label) const {
    bindings->peerLbtLabelDel({router, fec, {label}});
  }

  const Ptr<::Ldp::LdpStatusColl> status;
  const Ptr<CommonLibMemtab::LabelBindingTable> bindings;
  Ptr<::Ldp::LdpIdIntfIpMappingTable> neighbours = Lumo::make<::Ldp::LdpIdIntfIpMappingTable>();
};

}  // namespace Testbed
