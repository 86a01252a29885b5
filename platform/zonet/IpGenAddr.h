#pragma once
#include <array>
#include <compare>
#include <cstring>
#include <iosfwd>
#include <string>
#include <string_view>

#include "platform/kiv/value/Fields.h"
#include "platform/zonet/AddressFamily.h"

namespace Zonet {

// An IPv4 or IPv6 address in 17 bytes. The default has no family and stands for "not given"; it differs from 0.0.0.0.
// Addresses are ordered by family, then by number.
class IpGenAddr {
 public:
  // An IPv4 address fills the first four bytes and leaves the rest zero.
  using Bytes = std::array<uint8_t, 16>;

  static constexpr bool kTracedAsBytes = true;

  IpGenAddr() = default;
  // From "10.0.1.2" or "2001:db8::1"; "" gives the default. Anything else is a Kiv::RangeError.
  explicit IpGenAddr(std::string_view text);
  // The bytes are in network order.
  IpGenAddr(AddressFamily af, const Bytes& bytes) : af_(af), bytes_(bytes) {}

  AddressFamily af() const { return af_; }
  const Bytes& bytes() const { return bytes_; }
  // Length of a host prefix: 32 or 128, without a family 0.
  uint8_t bits() const { return af_ == AddressFamily::ipv4 ? 32 : af_ == AddressFamily::ipv6 ? 128 : 0; }
  // Whether it has a family.
  explicit operator bool() const { return af_ != AddressFamily::none; }
  std::string stringValue() const;

  auto operator<=>(const IpGenAddr&) const = default;
  // Compares two words, where the default would call memcmp(): keys of huge tables are compared all the time.
  bool operator==(const IpGenAddr& other) const { return af_ == other.af_ && words() == other.words(); }
  // Neighbouring addresses get neighbouring places in hashed tables: they are often looked up one after the other, and
  // the memory is then in the cache.
  size_t hash() const { return hash(static_cast<uint64_t>(af_)); }
  // The hash of the address together with `seed`, such as the length of a prefix.
  size_t hash(uint64_t seed) const {
    const auto [first, second] = words();
    if (af_ == AddressFamily::ipv4) return Kiv::mixHash(seed, first & 0xffffff) + (first >> 24);
    return Kiv::mixHash(Kiv::mixHash(seed, first), second << 8) + (second >> 56);
  }

 private:
  struct Words {
    uint64_t first, second;
    bool operator==(const Words&) const = default;
  };
  Words words() const {
    Words result;
    std::memcpy(&result, bytes_.data(), sizeof result);
    return result;
  }

  AddressFamily af_ = AddressFamily::none;
  Bytes bytes_{};
};

std::ostream& operator<<(std::ostream&, const IpGenAddr&);

}  // namespace Zonet
