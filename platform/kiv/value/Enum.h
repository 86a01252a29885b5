#pragma once
#include <cstdint>
#include <iosfwd>
#include <string>

// An enumeration that knows the names of its values, written as the enumeration itself:
//
//   KIV_ENUM(AddressFamily, uint8_t, none, ipv4, ipv6)
//
// stringValue() gives the name, or the number when a value has none: what other agents send may be newer than the list.
// Printing writes the same.
#define KIV_ENUM(TYPE, BASE, ...)                                                \
  enum class TYPE : BASE { __VA_ARGS__ };                                        \
  constexpr const char* kivEnumerators(TYPE) { return #__VA_ARGS__; }            \
  inline std::string stringValue(TYPE value) {                                   \
    return Kiv::enumToText(kivEnumerators(value), static_cast<uint64_t>(value)); \
  }                                                                              \
  inline std::ostream& operator<<(std::ostream& out, TYPE value) { return Kiv::write(out, stringValue(value)); }

namespace Kiv {

// `enumerators` is the list as KIV_ENUM was given it: "none, ipv4, other = 7".
std::string enumToText(const char* enumerators, uint64_t value);
// Whether the text is a name in that list, or a number; then `value` is set.
bool textToEnum(const char* enumerators, std::string_view text, uint64_t& value);

// Prints a text, for headers that include <iosfwd> instead of <ostream>.
std::ostream& write(std::ostream& out, std::string_view text);

}  // namespace Kiv
