#pragma once
#include <map>

#include "platform/fib/FecId.h"
#include "platform/memtab/Table.h"
#include "platform/mpls/types/Via.h"
#include "platform/routing/VrfName.h"

// An LFIB in the form in which it is configured: the tables are keyed by the incoming label, and each entry contains
// its vias, without routes and via sets.
namespace Mpls {

// Sends one copy of a multicast packet to a next hop.
struct LfibCorestoreMplsVia {
  Zonet::IpGenAddr nextHop;
  Zonet::MplsLabelOperation labelOperation;
  KIV_FIELDS(Mpls::LfibCorestoreMplsVia, nextHop, labelOperation)
};

// The vias of a label, ordered by next hop, with at most one for each. There may be none.
struct LfibCorestoreMplsViaSet {
  Zonet::MplsLabel label;
  std::map<Zonet::IpGenAddr, LfibCorestoreMplsVia> mplsVia;

  void mplsViaIs(const LfibCorestoreMplsVia& via) { mplsVia[via.nextHop] = via; }
  const Zonet::MplsLabel& key() const { return label; }
  bool operator==(const LfibCorestoreMplsViaSet&) const = default;
};

// The packet is looked up in the multicast routes, as if it had come in on the interface.
struct LfibCorestoreMulticastIpLookupVia {
  uint32_t key = 0;
  Zonet::IntfId intf;
  PayloadType payloadType = PayloadType::none;
  KIV_FIELDS(Mpls::LfibCorestoreMulticastIpLookupVia, key, intf, payloadType)
};

struct LfibCorestoreMulticastIpLookupViaSet {
  Zonet::MplsLabel label;
  std::map<uint32_t, LfibCorestoreMulticastIpLookupVia> multicastIpLookupVia;

  void multicastIpLookupViaIs(const LfibCorestoreMulticastIpLookupVia& via) { multicastIpLookupVia[via.key] = via; }
  const Zonet::MplsLabel& key() const { return label; }
  bool operator==(const LfibCorestoreMulticastIpLookupViaSet&) const = default;
};

// The entries with a single via. After the label each has the fields of the via of the same kind in
// platform/mpls/lfib/LfibVias.h.
struct LfibCorestoreIpLookupVia {
  Zonet::MplsLabel label;
  L3::VrfName vrfName;
  PayloadType payloadType = PayloadType::none;
  KIV_FIELDS(Mpls::LfibCorestoreIpLookupVia, label, vrfName, payloadType)
  const Zonet::MplsLabel& key() const { return label; }
};

struct LfibCorestoreVlanVia {
  Zonet::MplsLabel label;
  uint16_t vlanId = 0;
  uint8_t flags = 0;
  KIV_FIELDS(Mpls::LfibCorestoreVlanVia, label, vlanId, flags)
  const Zonet::MplsLabel& key() const { return label; }
};

struct LfibCorestoreEthernetSegmentFilterVia {
  Zonet::MplsLabel label;
  Zonet::IntfId intf;
  KIV_FIELDS(Mpls::LfibCorestoreEthernetSegmentFilterVia, label, intf)
  const Zonet::MplsLabel& key() const { return label; }
};

struct LfibCorestoreExtFecVia {
  Zonet::MplsLabel label;
  Memtab::Fib::FecId fecId;
  Zonet::MplsLabelAction labelAction = Zonet::MplsLabelAction::none;
  PayloadType payloadType = PayloadType::automatic;
  KIV_FIELDS(Mpls::LfibCorestoreExtFecVia, label, fecId, labelAction, payloadType)
  const Zonet::MplsLabel& key() const { return label; }
};

// "mpls/debug/lfib", "mpls/staticMcast/lfib", and the agent's own "staticMvpnDecap". A label has at most one entry in
// each table.
class LfibCorestoreStatus final : public Kiv::Entity {
 public:
  explicit LfibCorestoreStatus(std::string name) : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_TABLE(LfibCorestoreMplsViaSet, mplsViaSet)
  KIV_TABLE(LfibCorestoreMulticastIpLookupViaSet, multicastIpLookupViaSet)
  KIV_TABLE(LfibCorestoreIpLookupVia, ipLookupVia)
  KIV_TABLE(LfibCorestoreVlanVia, vlanVia)
  KIV_TABLE(LfibCorestoreVlanVia, vlanFloodVia)
  KIV_TABLE(LfibCorestoreEthernetSegmentFilterVia, ethernetSegmentFilterVia)
  KIV_TABLE(LfibCorestoreExtFecVia, extFecVia)
};

}  // namespace Mpls
