#pragma once
#include <algorithm>

#include "platform/kiv/value/SmallArray.h"

namespace Kiv {

// A set that is almost always tiny, kept as a sorted array: see SmallArray. Its values can't be changed in place, which
// could break their order.
template <class T, uint32_t inlineRoom>
class SmallSet {
 public:
  SmallSet() = default;
  SmallSet(std::initializer_list<T> values) {
    for (const T& value : values) insert(value);
  }

  void insert(T value) {
    if (const T* at = place(value); at == end() || !(*at == value)) values_.insert(at, std::move(value));
  }
  void erase(const T& value) {
    if (const T* at = place(value); at != end() && *at == value) values_.erase(at);
  }

  bool contains(const T& value) const {
    const T* at = place(value);
    return at != end() && *at == value;
  }
  uint32_t size() const { return values_.size(); }
  bool empty() const { return values_.empty(); }
  const T* begin() const { return values_.begin(); }
  const T* end() const { return values_.end(); }
  bool operator==(const SmallSet&) const = default;

 private:
  const T* place(const T& value) const { return std::lower_bound(begin(), end(), value); }

  SmallArray<T, inlineRoom> values_;
};

}  // namespace Kiv
