#pragma once
#include <string>

#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Fields.h"

namespace L3 {

// The name of a VRF: at most 100 bytes, a longer one is a Kiv::RangeError. It may be empty.
class VrfName {
 public:
  VrfName() = default;
  VrfName(std::string name) : name_(std::move(name)) { Kiv::checkRange(name_.size(), 0, 100, "L3::VrfName"); }
  VrfName(const char* name) : VrfName(std::string(name)) {}

  const std::string& stringValue() const { return name_; }
  explicit operator bool() const { return !name_.empty(); }
  auto operator<=>(const VrfName&) const = default;
  size_t hash() const { return std::hash<std::string>()(name_); }

 private:
  std::string name_;
};

std::ostream& operator<<(std::ostream&, const VrfName&);

// The default VRF.
inline constexpr char DEFAULT_NS[] = "default";

}  // namespace L3
