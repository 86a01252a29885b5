#pragma once
#include "platform/zonet/IpGenAddr.h"

namespace Zonet {

// An IPv4 or IPv6 prefix in 18 bytes. The default has no family and differs from 0.0.0.0/0. Prefixes are ordered by
// family, address and length.
class IpGenPrefix {
 public:
  static constexpr bool kTracedAsBytes = true;

  IpGenPrefix() = default;
  // The host prefix of an address: /32 or /128.
  explicit IpGenPrefix(const IpGenAddr& address) : address_(address), len_(address.bits()) {}
  // A length beyond the address is a Kiv::RangeError. The address is kept as it is, its host bits included.
  IpGenPrefix(const IpGenAddr& address, uint8_t len);
  // From "10.0.0.0/8" or "2001:db8::/32"; an address alone gives its host prefix, "" the default. Anything else is a
  // Kiv::RangeError.
  explicit IpGenPrefix(std::string_view text);

  AddressFamily af() const { return address_.af(); }
  uint8_t len() const { return len_; }
  const IpGenAddr& ipGenAddr() const { return address_; }
  // Whether it covers one address only.
  bool isHost() const { return *this && len_ == address_.bits(); }
  // Whether it has a family.
  explicit operator bool() const { return bool(address_); }
  std::string stringValue() const;

  auto operator<=>(const IpGenPrefix&) const = default;
  size_t hash() const { return hash(0); }
  // The hash of the prefix together with `seed`, such as an algorithm. Only the lowest 48 bits of `seed` count.
  size_t hash(uint64_t seed) const { return address_.hash(seed << 16 | len_ << 8 | static_cast<uint8_t>(af())); }

 private:
  IpGenAddr address_;
  uint8_t len_ = 0;
};

std::ostream& operator<<(std::ostream&, const IpGenPrefix&);

}  // namespace Zonet
