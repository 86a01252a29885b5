#pragma once
#include "platform/kiv/value/Text.h"
#include "platform/mpls/lfib/LfibStatus.h"
#include "testbed/Text.h"

// An LFIB entry by entry, with all keys and fields: for the machines that copy one into another.
namespace Testbed {

// Of a route or a via.
std::string entryOf(const auto& value) { return text(value); }

inline std::string entryOf(const Mpls::LfibViaSet& viaSet) {
  std::string entry = text(viaSet.key());
  for (const auto& via : viaSet.viaKey()) entry += text(", ", via);
  for (const auto& via : viaSet.backupViaKey()) entry += text(", backup ", via);
  return entry;
}

// A line for each tag.
inline Lines entriesOf(const Mpls::LfibStatus& lfib, Mpls::LfibDot1qTagToVlanKey key) {
  Lines entries;
  if (const auto tags = lfib.dot1qTagToVlanColl(key))
    for (const auto& [tag, vlan] : tags->dot1qTagToVlanId()) entries.insert(text(key, tag, " to ", vlan));
  return entries;
}

inline Lines entriesOf(const Mpls::LfibStatus& lfib) {
  Lines entries;
  for (const auto& route : lfib.lfibRoute()) entries.insert(entryOf(route));
  for (const auto& viaSet : lfib.viaSet()) entries.insert(entryOf(viaSet));
  Mpls::LfibStatus::viaTables([&]<class Table>() {
    for (const auto& via : Table::of(lfib)) entries.insert(entryOf(via));
  });
  for (const auto& tags : lfib.dot1qTagToVlanColl()) entries.merge(entriesOf(lfib, tags.dot1qTagToVlanKey()));
  return entries;
}

}  // namespace Testbed
