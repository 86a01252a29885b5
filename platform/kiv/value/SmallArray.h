#pragma once
#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <new>
#include <utility>

#include "platform/kiv/value/Fields.h"

namespace Kiv {

// An array that is almost always tiny. Up to `inlineRoom` elements lie in the object itself; when there are more, all
// of them move to the heap. Two labels or one pointer fit into 16 bytes, the bookkeeping included. Nearly every source
// includes this header, so it includes only light ones.
template <class T, uint32_t inlineRoom>
class SmallArray {
 public:
  SmallArray() noexcept {}
  SmallArray(std::initializer_list<T> values) {
    reserve(static_cast<uint32_t>(values.size()));
    for (const T& value : values) push_back(value);
  }
  SmallArray(const SmallArray& other) {
    if (kPlain && other.room_ == inlineRoom) {
      copyBytes(other);
    } else {
      reserve(other.size_);
      for (const T& value : other) push_back(value);
    }
  }
  SmallArray(SmallArray&& other) noexcept { take(other); }
  ~SmallArray() { drop(); }
  SmallArray& operator=(const SmallArray& other) {
    if (this != &other) *this = SmallArray(other);
    return *this;
  }
  SmallArray& operator=(SmallArray&& other) noexcept {
    if (this != &other) {
      drop();
      take(other);
    }
    return *this;
  }

  uint32_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  const T* begin() const { return room_ > inlineRoom ? heap_ : inline_; }
  const T* end() const { return begin() + size_; }
  T* begin() { return room_ > inlineRoom ? heap_ : inline_; }
  T* end() { return begin() + size_; }
  // The index must be below size().
  const T& operator[](uint32_t index) const { return begin()[index]; }
  T& operator[](uint32_t index) { return begin()[index]; }
  const T& back() const { return end()[-1]; }
  T& back() { return end()[-1]; }

  void push_back(T value) {
    if (size_ == room_) reserve(room_ * 2);
    new (end()) T(std::move(value));
    ++size_;
  }
  void pop_back() { end()[-1].~T(), --size_; }
  // Inserts before the element at `place`, which may be end(). Returns the place of the new element.
  T* insert(const T* place, T value) {
    const auto index = place - begin();
    push_back(std::move(value));
    for (T* at = end() - 1; at != begin() + index; --at) std::swap(*at, at[-1]);
    return begin() + index;
  }
  void erase(const T* place) {
    for (T* at = begin() + (place - begin()); at + 1 != end(); ++at) *at = std::move(at[1]);
    pop_back();
  }
  // New elements are defaults.
  void resize(uint32_t size) {
    reserve(size);
    while (size_ > size) pop_back();
    while (size_ < size) push_back(T());
  }
  void reserve(uint32_t room) {
    if (room <= room_) return;
    T* memory = static_cast<T*>(::operator new(room * sizeof(T)));
    uint32_t size = size_;
    moveTo(memory);
    drop();
    heap_ = memory;
    room_ = room;
    size_ = size;
  }

  friend bool operator==(const SmallArray& a, const SmallArray& b) {
    if (a.size_ != b.size_) return false;
    for (uint32_t i = 0; i < a.size_; ++i) {
      if (!(a[i] == b[i])) return false;
    }
    return true;
  }
  // By the first element that differs, then by length.
  friend std::strong_ordering operator<=>(const SmallArray& a, const SmallArray& b) {
    for (uint32_t i = 0; i < a.size_ && i < b.size_; ++i) {
      if (auto order = a[i] <=> b[i]; order != 0) return order;
    }
    return a.size_ <=> b.size_;
  }
  explicit operator bool() const { return !empty(); }
  size_t hash() const {
    uint64_t result = size_;
    for (const T& value : *this) result = mixHash(result, hashFields(value));
    return result;
  }

 private:
  // An array of plain values is moved as one piece of memory, and copied so unless its elements are on the heap.
  static constexpr bool kPlain = std::is_trivially_copyable_v<T>;
  void copyBytes(const SmallArray& other) noexcept {
    std::memcpy(static_cast<void*>(this), static_cast<const void*>(&other), sizeof other);
  }
  void moveTo(T* memory) noexcept {
    for (T& value : *this) new (memory++) T(std::move(value));
  }
  // Leaves the array empty and without memory.
  void drop() noexcept {
    if (kPlain) size_ = 0;
    while (size_ > 0) pop_back();
    if (room_ > inlineRoom) ::operator delete(heap_);
    room_ = inlineRoom;
  }
  // Moves the elements of the other array here. This one must be empty, and have no memory on the heap.
  void take(SmallArray& other) noexcept {
    if constexpr (kPlain) {
      copyBytes(other);
      other.size_ = 0;
      other.room_ = inlineRoom;
    } else if (other.room_ > inlineRoom) {
      heap_ = other.heap_;
      room_ = std::exchange(other.room_, inlineRoom);
      size_ = std::exchange(other.size_, 0);
    } else {
      other.moveTo(inline_);
      size_ = other.size_;
      other.drop();
    }
  }

  uint32_t size_ = 0;
  uint32_t room_ = inlineRoom;
  union {
    T* heap_;
    T inline_[inlineRoom];
  };
};

}  // namespace Kiv
