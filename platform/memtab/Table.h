#pragma once
#include <optional>
#include <string>

#include "platform/kiv/Attributes.h"

// An entity in the shared memory declares each of its collections with a line. The members are values with their own
// key():
//
//   KIV_TABLE(V, x)  x() to walk  xs() counts  xHas(k)  xFind(k) -> optional<V>  x(k) -> V or V{}  xIs(v)
//                    xDel(k) -> bool  xDelAll()  xControl()
//
// `xAttr` names the collection to watches. Templates that serve several collections take it as an argument, and call
// xAttr::find(entity, k), is(entity, v) and del(entity, k). xAttr::read(entity, k) looks without copying: null or a
// value that is valid until the collection next changes. xAttr::forEach(entity, f) calls f(value) for each, faster than
// a walk, because nothing may change meanwhile.
//
// Look-ups and walks treat a corrupt entry as absent, and report it to the collection's control. A write replaces
// the whole value; every real change is published, an equal write or the removal of what is absent is none.

namespace KivMemtab {

// What the writer says of a collection, and what its readers have found wrong with it.
class CollectionControl : public Kiv::Entity {
 public:
  // The collection has a writer, which is going to fill it.
  KIV_VALUE(bool, exists)
  // The writer has filled the collection for the first time.
  KIV_VALUE(bool, controlReady)
  // The writer has no change under way.
  KIV_VALUE(bool, quiesced)

 public:
  void doCorruptionDetected(const std::string& message);
  uint32_t corruptions() const { return corruptions_; }
  // How many changes the collection has seen. Watches aren't told of this number.
  uint64_t sequence() const { return sequence_; }
  void sequenceInc(uint64_t changes = 1) { sequence_ += changes; }

 private:
  uint64_t sequence_ = 0;
  uint32_t corruptions_ = 0;
};

template <class V>
class Table {
 public:
  using Key = typename Kiv::Collection<V>::Key;

  class Control final : public CollectionControl {
   public:
    // For tests: marks an entry as corrupt, or as readable again. Publishes nothing.
    void corruptIs(const Key& key) { corrupt_.add({key}); }
    void corruptDel(const Key& key) { corrupt_.take(key); }
    bool corrupt(const Key& key) const { return corrupt_.size() && corrupt_.find(key); }

   private:
    Kiv::Set<Key> corrupt_;
  };

  Control& control() const { return *control_; }
  // Null when the entry is absent or corrupt; valid until the collection next changes.
  const V* read(const Key& key) const {
    const V* value = values.find(key);
    return value && readable(control_, key) ? value : nullptr;
  }

  template <class F>
  void forEach(F f) const {
    values.forEach([&](const V& value) {
      if (readable(control_, value.key())) f(value);
    });
  }

  class Walk {
   public:
    explicit Walk(const Table& table) : control_(table.control_), walk_(table.values) { skipCorrupt(); }
    bool valid() const { return walk_.valid(); }
    void next() {
      walk_.next();
      skipCorrupt();
    }
    const V& operator*() const { return *walk_; }

   private:
    void skipCorrupt() {
      while (walk_.valid() && !readable(control_, walk_->key())) walk_.next();
    }
    const Kiv::Ptr<Control> control_;
    typename Kiv::Collection<V>::Walk walk_;
  };

  Kiv::Collection<V> values;

 private:
  static bool readable(const Kiv::Ptr<Control>& control, const Key& key) {
    if (!control->corrupt(key)) return true;
    control->doCorruptionDetected("corrupt table entry");
    return false;
  }
  const Kiv::Ptr<Control> control_ = Lumo::make<Control>();
};

template <class V>
using TableRange = Kiv::Range<Table<V>>;

}  // namespace KivMemtab

#define KIV_TABLE(V, x)                                                                                       \
 public:                                                                                                      \
  struct x##Attr {                                                                                            \
    using Key = typename KivMemtab::Table<V>::Key;                                                            \
    using Before = V;                                                                                         \
    static uint32_t id() { return Kiv::attributeId<x##Attr>; }                                                \
    static auto of(const auto& entity) { return entity.x(); }                                                 \
    static std::optional<V> find(const auto& entity, const Key& key) { return entity.x##Find(key); }          \
    static const V* read(const auto& entity, const Key& key) { return entity.x##_.read(key); }                \
    static void forEach(const auto& entity, auto f) { entity.x##_.forEach(f); }                               \
    static void is(auto& entity, V value) { entity.x##Is(std::move(value)); }                                 \
    static bool del(auto& entity, const Key& key) { return entity.x##Del(key); }                              \
  };                                                                                                          \
  KivMemtab::TableRange<V> x() const { return KivMemtab::TableRange<V>(x##_); }                               \
  uint32_t x##s() const { return x##_.values.size(); }                                                        \
  bool x##Has(const x##Attr::Key& key) const { return x##_.read(key); }                                       \
  std::optional<V> x##Find(const x##Attr::Key& key) const {                                                   \
    const V* value = x##_.read(key);                                                                          \
    return value ? std::optional<V>(*value) : std::nullopt;                                                   \
  }                                                                                                           \
  V x(const x##Attr::Key& key) const {                                                                        \
    const V* value = x##_.read(key);                                                                          \
    return value ? *value : V{};                                                                              \
  }                                                                                                           \
  void x##Is(V value) {                                                                                       \
    const x##Attr::Key key = value.key();                                                                     \
    if (V* present = x##_.values.find(key)) {                                                                 \
      if (*present == value) return;                                                                          \
      std::swap(*present, value);                                                                             \
      x##Control().sequenceInc();                                                                             \
      publish(x##Attr::id(), &key, &value);                                                                   \
    } else {                                                                                                  \
      x##_.values.insert(std::move(value));                                                                   \
      x##Control().sequenceInc();                                                                             \
      publish(x##Attr::id(), &key, nullptr);                                                                  \
    }                                                                                                         \
  }                                                                                                           \
  bool x##Del(const x##Attr::Key& key) {                                                                      \
    const auto gone = x##_.values.take(key);                                                                  \
    if (!gone) return false;                                                                                  \
    x##Control().sequenceInc();                                                                               \
    const x##Attr::Key copy = gone->key();                                                                    \
    publish(x##Attr::id(), &copy, &*gone);                                                                    \
    return true;                                                                                              \
  }                                                                                                           \
  void x##DelAll() {                                                                                          \
    if (!observed()) return x##Control().sequenceInc(x##s()), x##_.values.clear();                            \
    for (typename Kiv::Collection<V>::Walk walk(x##_.values); walk.valid(); walk.next()) x##Del(walk->key()); \
  }                                                                                                           \
  typename KivMemtab::Table<V>::Control& x##Control() const { return x##_.control(); }                        \
                                                                                                              \
 private:                                                                                                     \
  KivMemtab::Table<V> x##_;
