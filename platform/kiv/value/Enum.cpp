#include "platform/kiv/value/Enum.h"

#include <charconv>
#include <ostream>
#include <unordered_map>

namespace Kiv {
namespace {

bool toNumber(std::string_view text, uint64_t& value) {
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size();
}

// Calls f(name, value) for each enumerator until it returns true.
template <class F>
bool anyEnumerator(std::string_view list, F f) {
  for (uint64_t value = 0; !list.empty(); ++value) {
    std::string_view item = list.substr(0, list.find(','));
    list.remove_prefix(std::min(list.size(), item.size() + 1));
    item.remove_prefix(std::min(item.size(), item.find_first_not_of(' ')));
    std::string_view name = item.substr(0, item.find(' '));
    if (auto equals = item.find("= "); equals != item.npos) toNumber(item.substr(equals + 2), value);
    if (f(name, value)) return true;
  }
  return false;
}

}  // namespace

// Traces write many, so each list is read once.
std::string enumToText(const char* enumerators, uint64_t value) {
  using Names = std::unordered_map<uint64_t, std::string_view>;
  static auto& lists = *new std::unordered_map<const char*, Names>;  // never ends, for those who trace at the exit
  const auto [list, isNew] = lists.try_emplace(enumerators);
  Names& names = list->second;
  if (isNew) anyEnumerator(enumerators, [&](auto name, uint64_t number) { return names.emplace(number, name), false; });
  const auto known = names.find(value);
  return known == names.end() ? std::to_string(value) : std::string(known->second);
}

bool textToEnum(const char* enumerators, std::string_view text, uint64_t& value) {
  auto isIt = [&](std::string_view name, uint64_t number) {
    if (name == text) value = number;
    return name == text;
  };
  return anyEnumerator(enumerators, isIt) || toNumber(text, value);
}

std::ostream& write(std::ostream& out, std::string_view text) { return out << text; }

}  // namespace Kiv
