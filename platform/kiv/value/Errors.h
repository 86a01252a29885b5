#pragma once
#include <cstdint>
#include <stdexcept>
#include <string>

namespace Kiv {

// Thrown for a value outside the range of its type, and for a text that is no value of the type.
class RangeError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

[[noreturn]] void refuseRange(const char* type);

// Refuses a value outside the range of the named type: "T::value < T::min or > T::max not allowed".
constexpr void checkRange(uint64_t value, uint64_t min, uint64_t max, const char* type) {
  if (value < min || value > max) refuseRange(type);
}

}  // namespace Kiv
