#pragma once
#include "platform/memtab/Table.h"
#include "platform/mpls/lfib/LfibRoute.h"
#include "platform/mpls/lfib/LfibViaSet.h"
#include "platform/mpls/lfib/LfibVias.h"

// The label forwarding information base (LFIB): incoming label -> route -> via set -> vias.
//
// One is made by every source of label routes, in this agent's memory or, by other agents, in shared memory. They are
// merged into one LFIB, and what that holds is copied to the outputs from which the hardware is programmed. Each step
// copies entry by entry, as the tables below are told of changes, so a route may arrive before its via set and a via
// set before its vias.
//
// An output may hold a route for a while after its maker has withdrawn it or ended, and finds what it leads to by the
// keys of via set, vias and dot1q entry. Until then the maker, even one that has started again, must not use these keys
// for anything else: the old route would take the new way. No reader can tell. A maker that takes its keys from
// LfibViaIndexAllocator keeps to this for via sets and vias.
//
// Vias lie in ten tables, one for each kind; the type in a via's key says in which. Whoever handles vias without
// looking into them goes through viaTable() or viaTables().

namespace Mpls {

// Which VLAN each VLAN tag stands for; 0: none.
class LfibDot1qTagToVlan final : public Kiv::Entity {
 public:
  explicit LfibDot1qTagToVlan(LfibDot1qTagToVlanKey key) : dot1qTagToVlanKey_(key) {}

  KIV_KEY(LfibDot1qTagToVlanKey, dot1qTagToVlanKey)
  KIV_MAP(uint16_t, uint16_t, dot1qTagToVlanId)
};

class LfibStatus final : public Kiv::Entity {
 public:
  explicit LfibStatus(std::string name = "") : name_(std::move(name)) {}

  KIV_KEY(std::string, name)
  KIV_TABLE(LfibRoute, lfibRoute)
  KIV_TABLE(LfibViaSet, viaSet)
  KIV_TABLE(LfibMplsVia, mplsVia)
  KIV_TABLE(LfibPwVia, pwVia)
  KIV_TABLE(LfibIpLookupVia, ipLookupVia)
  KIV_TABLE(LfibMulticastIpLookupVia, multicastIpLookupVia)
  KIV_TABLE(LfibVlanVia, vlanVia)
  KIV_TABLE(LfibEvpnVlanAwareVia, evpnVlanAwareVia)
  KIV_TABLE(LfibEvpnEthernetSegmentFilterVia, evpnEthernetSegmentFilterVia)
  KIV_TABLE(LfibEvpnVlanFloodVia, evpnVlanFloodVia)
  KIV_TABLE(LfibEvpnVlanAwareFloodVia, evpnVlanAwareFloodVia)
  KIV_TABLE(LfibExtFecVia, extFecVia)
  KIV_ENTRIES(LfibDot1qTagToVlan, dot1qTagToVlanColl)

 public:
  // What the writers of this LFIB know of it, kept here because it must live as long: see platform/mpls/writer/.
  Kiv::Ptr<Lumo::Object> writerState;

  // Calls f<Table>() for each via table, in the order above. Table is the attribute, for watches and, with its find(),
  // is() and del(), for generic code:
  //
  //   LfibStatus::viaTables([&]<class Table>() { watch<Table>(lfib, [this](const LfibViaKey& key) { ... }); });
  template <class F>
  static void viaTables(F f) {
    f.template operator()<mplsViaAttr>();
    f.template operator()<pwViaAttr>();
    f.template operator()<ipLookupViaAttr>();
    f.template operator()<multicastIpLookupViaAttr>();
    f.template operator()<vlanViaAttr>();
    f.template operator()<evpnVlanAwareViaAttr>();
    f.template operator()<evpnEthernetSegmentFilterViaAttr>();
    f.template operator()<evpnVlanFloodViaAttr>();
    f.template operator()<evpnVlanAwareFloodViaAttr>();
    f.template operator()<extFecViaAttr>();
  }

  // Calls f<Table>() for the table of one type of via. False when there is none.
  template <class F>
  static bool viaTable(LfibViaType type, F f) {
    switch (type) {
      case LfibViaType::mpls:
      case LfibViaType::mpls9:
        f.template operator()<mplsViaAttr>();
        return true;
      case LfibViaType::pw:
      case LfibViaType::pw13:
      case LfibViaType::pw14:
      case LfibViaType::pw15:
        f.template operator()<pwViaAttr>();
        return true;
      case LfibViaType::ipLookup:
      case LfibViaType::reservedIpLookup:
        f.template operator()<ipLookupViaAttr>();
        return true;
      case LfibViaType::multicastIpLookup:
        f.template operator()<multicastIpLookupViaAttr>();
        return true;
      case LfibViaType::vlan:
        f.template operator()<vlanViaAttr>();
        return true;
      case LfibViaType::evpnVlanAware:
        f.template operator()<evpnVlanAwareViaAttr>();
        return true;
      case LfibViaType::evpnEthernetSegmentFilter:
        f.template operator()<evpnEthernetSegmentFilterViaAttr>();
        return true;
      case LfibViaType::evpnVlanFlood:
        f.template operator()<evpnVlanFloodViaAttr>();
        return true;
      case LfibViaType::evpnVlanAwareFlood:
        f.template operator()<evpnVlanAwareFloodViaAttr>();
        return true;
      case LfibViaType::extFec:
        f.template operator()<extFecViaAttr>();
        return true;
      case LfibViaType::none:
        break;
    }
    return false;
  }
};

}  // namespace Mpls
