/*
 * Maps enumerators to names and back by reading the text of their declaration on each call, with
 * no table to keep in step. Both directions walk the list from the front and stop at the first
 * match; without one, they fall back to the decimal number.
 */
#include "platform/kiv/value/Enum.h"

#include <ostream>

#include "platform/kiv/value/Number.h"

namespace Kiv {
namespace {

// Calls f(name, value) for each enumerator until it returns true.
template <class F>
bool anyEnumerator(std::string_view list, F f) {
  // Counts as the language does: "none, ipv4, other = 7, next" gives 0, 1, 7 and 8.
  for (uint64_t value = 0; !list.empty(); ++value) {
    std::string_view item = list.substr(0, list.find(','));
    list.remove_prefix(std::min(list.size(), item.size() + 1));
    item.remove_prefix(std::min(item.size(), item.find_first_not_of(' ')));
    std::string_view name = item.substr(0, item.find(' '));
    if (auto equals = item.find("= "); equals != item.npos) textToNumber(item.substr(equals + 2), value);
    if (f(name, value)) return true;
  }
  return false;
}

}  // namespace

std::string enumToText(const char* enumerators, uint64_t value) {
  std::string_view found;
  // Each step overwrites `found`, so it holds the right name only if the walk stopped at a match.
  const auto isIt = [&](std::string_view name, uint64_t number) { return found = name, number == value; };
  return anyEnumerator(enumerators, isIt) ? std::string(found) : std::to_string(value);
}

bool textToEnum(const char* enumerators, std::string_view text, uint64_t& value) {
  auto isIt = [&](std::string_view name, uint64_t number) {
    if (name == text) value = number;
    return name == text;
  };
  return anyEnumerator(enumerators, isIt) || textToNumber(text, value);
}

std::ostream& write(std::ostream& out, std::string_view text) { return out << text; }

}  // namespace Kiv
