#pragma once
#include <string>

#include "platform/kiv/value/Fields.h"
#include "platform/memtab/Table.h"

namespace Routing::NexthopGroup {

using NexthopGroupId = uint32_t;
inline constexpr NexthopGroupId kNone = 0xffffffff;

}  // namespace Routing::NexthopGroup

// Groups of next hops, which the operator names and the hardware knows by number.
namespace NexthopGroup {

struct NexthopGroupEntry {
  std::string nhgName;
  Routing::NexthopGroup::NexthopGroupId id = Routing::NexthopGroup::kNone;
  KIV_FIELDS(NexthopGroup::NexthopGroupEntry, nhgName, id)

  const std::string& key() const { return nhgName; }
};

// "routing/nexthopgroup/entrystatus"
class EntryStatus final : public Kiv::Entity {
  KIV_TABLE(NexthopGroupEntry, nexthopGroupEntry)

 public:
  // kNone when there is no such group.
  Routing::NexthopGroup::NexthopGroupId nexthopGroupNameToId(const std::string& name) const {
    return nexthopGroupEntry(name).id;
  }
};

}  // namespace NexthopGroup
