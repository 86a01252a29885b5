#pragma once
#include <compare>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

#include "platform/kiv/value/Fields.h"

namespace Zonet {

// An interface in 8 bytes, compared and hashed as a number. The default is the interface without a name: "not given",
// "not resolved".
//
// The device's own interfaces are known by their names, each of which is kept once for the life of the process. Other
// ids stand for a tunnel, an adjacency or a next-hop group. Those come and go without end, so their ids carry the
// number, and nothing is kept. The order is the same in every run: the named ones by name, then the others by kind and
// number.
class IntfId {
 public:
  // What an interface is, by the beginning of its name. From dynamicTunnel on, the id carries the number in the name.
  enum class Kind : uint8_t { ordinary, management, internal, dynamicTunnel, fecId, nexthopGroup };

  IntfId() = default;
  // "Ethernet1"; also "DynamicTunnel9", "Fec81" and "NexthopGroup4".
  explicit IntfId(std::string_view name);
  // The id of a kind that carries a number. Only the lowest 61 bits of the number count.
  IntfId(Kind kind, uint64_t number)
      : high_(static_cast<uint32_t>(kind) << kKindShift | (static_cast<uint32_t>(number >> 32) & kHighMask)),
        low_(static_cast<uint32_t>(number)) {}

  std::string stringValue() const;
  std::string traceText() const { return *this ? stringValue() : "none"; }
  // "Et1" for "Ethernet1".
  std::string shortName() const;
  Kind kind() const { return static_cast<Kind>(high_ >> kKindShift); }
  // 0 unless the interface is of this kind.
  uint64_t numberOf(Kind wanted) const { return kind() == wanted ? number() : 0; }
  explicit operator bool() const { return high_ || low_; }

  bool operator==(const IntfId&) const = default;
  std::strong_ordering operator<=>(const IntfId& other) const {
    return *this == other ? std::strong_ordering::equal : compare(other);
  }
  size_t hash() const { return Kiv::mixHash(high_, uint64_t{low_} << 32); }

 private:
  static constexpr uint32_t kKindShift = 29, kHighMask = (1u << kKindShift) - 1;

  bool named() const { return kind() < Kind::dynamicTunnel; }
  // For a named interface, the place of its name in the process's list of names.
  uint64_t number() const { return uint64_t{high_ & kHighMask} << 32 | low_; }
  std::strong_ordering compare(const IntfId& other) const;

  uint32_t high_ = 0, low_ = 0;  // two halves, so that an IntfId packs tightly beside addresses and labels
};

std::ostream& operator<<(std::ostream&, IntfId);

// Management and internal interfaces carry no labelled traffic.
namespace MgmtIntfId {
inline bool isMgmtIntfId(IntfId intf) { return intf.kind() == IntfId::Kind::management; }
}  // namespace MgmtIntfId
namespace InternalIntfId {
inline bool isInternalIntfId(IntfId intf) { return intf.kind() == IntfId::Kind::internal; }
}  // namespace InternalIntfId

// Interfaces that stand for tunnels.
namespace DynamicTunnelIntfId {
inline bool isDynamicTunnelIntfId(IntfId intf) { return intf.kind() == IntfId::Kind::dynamicTunnel; }
inline IntfId tunnelIdToIntfId(uint64_t tunnelId) { return {IntfId::Kind::dynamicTunnel, tunnelId}; }
// 0 for any other interface.
inline uint64_t tunnelId(IntfId intf) { return intf.numberOf(IntfId::Kind::dynamicTunnel); }
}  // namespace DynamicTunnelIntfId

// Interfaces that stand for an adjacency of the FIB or for a next-hop group.
namespace FecIdIntfId {
inline bool isFecIdIntfId(IntfId intf) { return intf.kind() >= IntfId::Kind::fecId; }
inline IntfId nexthopGroupIdToIntfId(uint32_t groupId) { return {IntfId::Kind::nexthopGroup, groupId}; }
}  // namespace FecIdIntfId

}  // namespace Zonet

namespace Interface {
inline bool isManagementOrInternalInterface(Zonet::IntfId intf) {
  return Zonet::MgmtIntfId::isMgmtIntfId(intf) || Zonet::InternalIntfId::isInternalIntfId(intf);
}
}  // namespace Interface
