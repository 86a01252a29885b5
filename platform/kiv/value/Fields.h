#pragma once
#include <compare>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <optional>  // the lightest standard header that declares std::hash
#include <type_traits>

// Values list their fields once and get equality, order, hash and text form from that list:
//
//   struct FibVia {
//     Zonet::IpGenAddr nextHop;
//     Zonet::IntfId intf;
//     uint32_t weight = 1;
//     uint8_t flag = 0;
//     KIV_FIELDS(Mpls::FibVia, nextHop, intf, weight, flag)
//   };
//
// The type's name is written in full, as the text form shows it. Equality and order go by all members in the order of
// their declaration, so list all of them. A value converts to true when it differs from the default. It stays an
// aggregate: FibVia{.nextHop = a, .intf = i}. A source that prints or parses values includes platform/kiv/value/Text.h.
//
// A value that is no plain list (an address, an interned name) writes its own operators instead. Any value may give its
// own `size_t hash() const`: std::hash calls that, so the keys of huge tables can do with less than a hash of all
// fields.
#define KIV_FIELDS(TYPE, ...)                                       \
  auto operator<=>(const TYPE&) const = default;                    \
  explicit operator bool() const { return !(*this == TYPE()); }     \
  struct KivFields {                                                \
    static constexpr const char* type = #TYPE;                      \
    static constexpr const char* names = #__VA_ARGS__;              \
  };                                                                \
  template <class Use>                                              \
  constexpr decltype(auto) withFields(Use&& kivUse) const {         \
    return kivUse(__VA_ARGS__);                                     \
  }                                                                 \
  template <class Use>                                              \
  constexpr decltype(auto) withFields(Use&& kivUse) {               \
    return kivUse(__VA_ARGS__);                                     \
  }                                                                 \
  template <std::derived_from<std::ostream> Stream>                 \
  friend Stream& operator<<(Stream& kivOut, const TYPE& kivValue) { \
    Kiv::Printer<Stream>::print(kivOut, kivValue);                  \
    return kivOut;                                                  \
  }

namespace Kiv {

template <class Stream>
struct Printer;  // in platform/kiv/value/Text.h: include it to print values

template <class T>
concept HasFields = requires {
  typename T::KivFields;
};
template <class T>
concept HasOwnHash = std::is_class_v<T> && requires(const T& value) {
  { value.hash() } -> std::same_as<size_t>;
};

// Mixed into the hashes, and chosen at random for each process: so a neighbour can't send prefixes or router ids that
// are chosen to collide. HASH_SEED in the environment, a number, fixes it. The order in which a Collection is walked
// does not depend on it.
struct HashSecret {
  uint64_t first, second;
};
extern const HashSecret hashSecret;

// Folds a word into a hash. Every bit of the result depends on every bit of both, the lowest ones included.
inline uint64_t mixHash(uint64_t hash, uint64_t word) {
  const auto fold = [](uint64_t a, uint64_t b) {
    __extension__ const auto product = static_cast<unsigned __int128>(a) * b;
    return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
  };
  return fold(fold(hash ^ hashSecret.first, word ^ hashSecret.second), 0xd6e8feb86659fd93u);
}

template <class... Field>
size_t hashFields(const Field&... field) {
  uint64_t hash = 0;
  auto add = [&hash]<class F>(const F& f) {
    if constexpr (std::is_integral_v<F> || std::is_enum_v<F>) {
      hash = mixHash(hash, static_cast<uint64_t>(f));
    } else {
      hash = mixHash(hash, std::hash<F>()(f));
    }
  };
  (add(field), ...);
  return hash;
}

}  // namespace Kiv

template <class T>
requires Kiv::HasFields<T> || Kiv::HasOwnHash<T>
struct std::hash<T> {
  size_t operator()(const T& value) const noexcept {
    if constexpr (Kiv::HasOwnHash<T>) {
      return value.hash();
    } else {
      return value.withFields([](const auto&... field) { return Kiv::hashFields(field...); });
    }
  }
};
