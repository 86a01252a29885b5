#pragma once
#include <cstdint>
#include <deque>
#include <string>
#include <unordered_map>

namespace Kiv {

// A value in 4 bytes, for where there are many copies of few values: each value is kept once, for the life of the
// process. Interned values are ordered by when each value was first seen, not by the value itself.
template <class T>
class Interned {
 public:
  Interned() = default;
  Interned(const T& value) {
    if (value == T()) return;
    auto& [byNumber, numbers] = values();
    const auto [known, isNew] = numbers.try_emplace(value, static_cast<uint32_t>(byNumber.size()));
    if (isNew) byNumber.push_back(value);
    id_ = known->second;
  }
  operator const T&() const { return values().byNumber[id_]; }

  explicit operator bool() const { return id_ != 0; }
  auto operator<=>(const Interned&) const = default;
  size_t hash() const { return id_; }

  // The text form is that of the value.
  explicit Interned(const std::string& text) requires(!std::is_same_v<T, std::string>) : Interned(T(text)) {}
  std::string stringValue() const {
    if constexpr (std::is_same_v<T, std::string>)
      return values().byNumber[id_];
    else
      return values().byNumber[id_].stringValue();
  }

 private:
  struct Values {
    std::deque<T> byNumber{T()};
    std::unordered_map<T, uint32_t> numbers;
  };
  static Values& values() {
    static auto& all = *new Values;  // never destroyed: entities may outlive any static object
    return all;
  }

  uint32_t id_ = 0;
};

}  // namespace Kiv
