#pragma once
#include <compare>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

#include "platform/kiv/value/Fields.h"

namespace Zonet {

// An interface, known by its name. Each name is kept once for the life of the process, so an id takes 4 bytes and is
// compared and hashed as a number. The default is the interface without a name: "not given", "not resolved". The order
// is that of the names, so it is the same in every run.
class IntfId {
 public:
  // What an interface is, as its name says.
  enum class Kind : uint8_t { ordinary, management, internal, dynamicTunnel };

  IntfId() = default;
  explicit IntfId(std::string_view name);

  const std::string& stringValue() const;
  // "Et1" for "Ethernet1".
  std::string shortName() const;
  Kind kind() const { return static_cast<Kind>(id_ >> 30); }
  explicit operator bool() const { return id_ != 0; }

  bool operator==(const IntfId&) const = default;
  std::strong_ordering operator<=>(const IntfId& other) const {
    return id_ == other.id_ ? std::strong_ordering::equal : stringValue() <=> other.stringValue();
  }
  size_t hash() const { return Kiv::mixHash(0, id_); }

 private:
  uint32_t id_ = 0;  // the kind in the two highest bits, below it the name's number
};

std::ostream& operator<<(std::ostream&, IntfId);

// Management and internal interfaces carry no labelled traffic.
namespace MgmtIntfId {
inline bool isMgmtIntfId(IntfId intf) { return intf.kind() == IntfId::Kind::management; }
}  // namespace MgmtIntfId
namespace InternalIntfId {
inline bool isInternalIntfId(IntfId intf) { return intf.kind() == IntfId::Kind::internal; }
}  // namespace InternalIntfId

// Interfaces that stand for tunnels: "DynamicTunnel" and the number of the tunnel's id.
namespace DynamicTunnelIntfId {
inline bool isDynamicTunnelIntfId(IntfId intf) { return intf.kind() == IntfId::Kind::dynamicTunnel; }
IntfId tunnelIdToIntfId(uint64_t tunnelId);
// 0 for any other interface.
uint64_t tunnelId(IntfId intf);
}  // namespace DynamicTunnelIntfId

}  // namespace Zonet
