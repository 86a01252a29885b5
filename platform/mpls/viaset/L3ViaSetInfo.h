#pragma once
#include <vector>

#include "platform/fib/FibVia.h"
#include "platform/memtab/Table.h"
#include "platform/zonet/IpGenPrefix.h"

// The next hops of BGP's labeled prefixes. Up to a million prefixes share a few via sets, so BGP numbers the sets and
// says of each prefix only the number: when a link fails, one entry changes. The two tables are written in any order.
namespace Mpls {

using ViaSetIndex = uint32_t;  // 0 names no via set

struct PrefixViaSetIndexEntry {
  Zonet::IpGenPrefix prefix;
  ViaSetIndex viaSetIndex = 0;
  KIV_FIELDS(Mpls::PrefixViaSetIndexEntry, prefix, viaSetIndex)
  const Zonet::IpGenPrefix& key() const { return prefix; }
};

class PrefixViaSetIndexInfo final : public Kiv::Entity {
  KIV_TABLE(PrefixViaSetIndexEntry, prefixViaSetIndex)
};

struct L3ViaSetInfoEntry {
  ViaSetIndex viaSetIndex = 0;
  ViaSetIndex backupViaSetIndex = 0;  // the via set that takes over when this via set fails
  bool ipLookupVia = false;           // the label is taken off and the packet looked up in the IP routes
  std::vector<FibVia> via;            // at most 599
  bool operator==(const L3ViaSetInfoEntry&) const = default;
  const ViaSetIndex& key() const { return viaSetIndex; }
};

class L3ViaSetInfo final : public Kiv::Entity {
  KIV_TABLE(L3ViaSetInfoEntry, viaSet)
};

}  // namespace Mpls
