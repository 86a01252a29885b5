#include "platform/zonet/IntfId.h"

#include <cctype>
#include <charconv>
#include <deque>
#include <unordered_map>

#include "platform/kiv/value/Enum.h"

namespace Zonet {
namespace {

constexpr std::string_view kTunnelPrefix = "DynamicTunnel";
constexpr uint32_t kNumberMask = (1u << 30) - 1;

struct Names {
  std::deque<std::string> byNumber{""};  // a deque, because the keys below point into its texts
  std::unordered_map<std::string_view, uint32_t> ids{{"", 0}};
};
Names& names() {
  static Names* all = new Names;  // never destroyed: entities may outlive any static object
  return *all;
}

IntfId::Kind kindOf(std::string_view name) {
  if (name.starts_with(kTunnelPrefix)) return IntfId::Kind::dynamicTunnel;
  if (name.starts_with("Management")) return IntfId::Kind::management;
  if (name.starts_with("Internal")) return IntfId::Kind::internal;
  return IntfId::Kind::ordinary;
}

}  // namespace

IntfId::IntfId(std::string_view name) {
  auto& [byNumber, ids] = names();
  auto known = ids.find(name);
  if (known == ids.end()) {
    uint32_t id = static_cast<uint32_t>(kindOf(name)) << 30 | static_cast<uint32_t>(byNumber.size());
    known = ids.emplace(byNumber.emplace_back(name), id).first;
  }
  id_ = known->second;
}

const std::string& IntfId::stringValue() const { return names().byNumber[id_ & kNumberMask]; }

std::string IntfId::shortName() const {
  const std::string& name = stringValue();
  auto number = name.find_first_of("0123456789");
  return number == name.npos || number < 2 ? name : name.substr(0, 2) + name.substr(number);
}

std::ostream& operator<<(std::ostream& out, IntfId intf) { return Kiv::write(out, intf ? intf.stringValue() : "none"); }

namespace DynamicTunnelIntfId {

IntfId tunnelIdToIntfId(uint64_t tunnelId) { return IntfId(std::string(kTunnelPrefix) + std::to_string(tunnelId)); }

uint64_t tunnelId(IntfId intf) {
  uint64_t id = 0;
  if (!isDynamicTunnelIntfId(intf)) return id;
  std::string_view name = intf.stringValue();
  std::from_chars(name.data() + kTunnelPrefix.size(), name.data() + name.size(), id);
  return id;
}

}  // namespace DynamicTunnelIntfId

}  // namespace Zonet
