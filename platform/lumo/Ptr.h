#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <type_traits>
#include <utility>

namespace Lumo {

// An object that ends with its last reference. The constructor runs with one reference, which make() then hands to the
// first Ptr, and the destructor with kEnding; so a Ptr that is taken and dropped inside either never ends the object.
// All references must be in one thread.
class Object {
 public:
  Object() = default;
  Object(const Object&) = delete;
  Object& operator=(const Object&) = delete;

  void retain() const noexcept { ++references_; }
  void release() const noexcept {
    if (--references_ == 0) {
      references_ = kEnding;
      const_cast<Object*>(this)->onZeroReferences();
    }
  }

 protected:
  virtual ~Object() = default;
  // The last reference has gone; the object is still whole.
  virtual void onZeroReferences() { delete this; }

 private:
  static constexpr uint32_t kEnding = 1u << 30;
  mutable uint32_t references_ = 1;
};

// A counted pointer. Two are equal when they point to the same object. An assignment releases the old object only when
// the Ptr already points to the new one.
template <class T>
class Ptr {
 public:
  Ptr() = default;
  Ptr(std::nullptr_t) noexcept {}
  explicit Ptr(T* object) noexcept : object_(object) {
    if (object_) object_->retain();
  }
  Ptr(const Ptr& other) noexcept : Ptr(other.object_) {}
  Ptr(Ptr&& other) noexcept : object_(other.detach()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ptr(const Ptr<U>& other)
  noexcept : Ptr(other.get()) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> Ptr(Ptr<U>&& other)
  noexcept : object_(other.detach()) {}
  ~Ptr() {
    if (object_) object_->release();
  }
  Ptr& operator=(Ptr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes over a reference that has been counted already.
  static Ptr adopt(T* object) noexcept {
    Ptr result;
    result.object_ = object;
    return result;
  }
  // Hands the reference to the caller, who has to release() it.
  T* detach() noexcept { return std::exchange(object_, nullptr); }

  T* get() const noexcept { return object_; }
  T* operator->() const noexcept { return object_; }
  T& operator*() const noexcept { return *object_; }
  explicit operator bool() const noexcept { return object_ != nullptr; }
  template <class U>
  friend bool operator==(const Ptr& a, const Ptr<U>& b) noexcept {
    return a.get() == b.get();
  }
  friend bool operator==(const Ptr& a, std::nullptr_t) noexcept { return a.object_ == nullptr; }

 private:
  T* object_ = nullptr;
};

template <class T, class... Args>
Ptr<T> make(Args&&... args) {
  return Ptr<T>::adopt(new T(std::forward<Args>(args)...));
}

// The same object as another type, or null when it is none of that type.
template <class To, class From>
Ptr<To> cast(const Ptr<From>& from) {
  return Ptr<To>(dynamic_cast<To*>(from.get()));
}

}  // namespace Lumo

template <class T>
struct std::hash<Lumo::Ptr<T>> {
  size_t operator()(const Lumo::Ptr<T>& p) const noexcept { return std::hash<T*>()(p.get()); }
};
