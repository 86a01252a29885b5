/*
 * Turns interface names into ids and back. A name made of a numbered prefix and its number is held
 * entirely in the id; any other is entered in one process-wide table at first use, and its id
 * holds the place there.
 */
#include "platform/zonet/IntfId.h"

#include <charconv>
#include <deque>
#include <optional>
#include <unordered_map>

#include "platform/kiv/value/Enum.h"

namespace Zonet {
namespace {

using Kind = IntfId::Kind;

// How the names of each kind begin.
constexpr std::string_view kPrefixes[] = {"", "Management", "Internal", "DynamicTunnel", "Fec", "NexthopGroup"};
std::string_view prefixOf(Kind kind) { return kPrefixes[static_cast<size_t>(kind)]; }

struct Names {
  std::deque<std::string> byNumber{""};  // a deque, because the keys below point into its texts
  // Place 0 belongs to the empty name, so IntfId("") equals the default and every later name gets
  // an id that is not zero.
  std::unordered_map<std::string_view, IntfId> ids{{"", IntfId()}};
};

Names& names() {
  static Names* all = new Names;  // never destroyed: entities may outlive any static object
  return *all;
}

std::optional<IntfId> withNumber(std::string_view name) {
  for (const Kind kind : {Kind::dynamicTunnel, Kind::fecId, Kind::nexthopGroup}) {
    if (!name.starts_with(prefixOf(kind))) continue;
    uint64_t number = 0;
    std::from_chars(name.data() + prefixOf(kind).size(), name.data() + name.size(), number);
    // Accepts only a name that the id reproduces exactly. "Fec081" parses as 81, which reads back
    // as "Fec81", so it is kept as an ordinary name instead.
    if (const IntfId intf(kind, number); intf.stringValue() == name) return intf;
  }
  return std::nullopt;
}

IntfId withName(std::string_view name) {
  auto& [byNumber, ids] = names();
  if (const auto known = ids.find(name); known != ids.end()) return known->second;
  Kind kind = Kind::ordinary;
  for (const Kind special : {Kind::management, Kind::internal})
    if (name.starts_with(prefixOf(special))) kind = special;
  const IntfId intf(kind, byNumber.size());
  // The key must view the stored copy, as the caller's text may not last.
  ids.emplace(byNumber.emplace_back(name), intf);
  return intf;
}

}  // namespace

IntfId::IntfId(std::string_view name) {
  const auto numbered = withNumber(name);
  *this = numbered ? *numbered : withName(name);
}

std::string IntfId::stringValue() const {
  return named() ? names().byNumber[low_] : std::string(prefixOf(kind())) + std::to_string(number());
}

std::string IntfId::shortName() const {
  std::string name = stringValue();
  const auto digits = name.find_first_of("0123456789");
  // "Ethernet12/1" has its first digit at 8, so six characters go and "Et12/1" remains.
  if (digits != name.npos && digits > 2) name.erase(2, digits - 2);
  return name;
}

std::strong_ordering IntfId::compare(const IntfId& other) const {
  // Places depend on which name was used first, so the names themselves are compared.
  if (named() && other.named()) return names().byNumber[low_] <=> names().byNumber[other.low_];
  return std::pair(high_, low_) <=> std::pair(other.high_, other.low_);
}

std::ostream& operator<<(std::ostream& out, IntfId intf) { return Kiv::write(out, intf ? intf.stringValue() : "none"); }

}  // namespace Zonet
