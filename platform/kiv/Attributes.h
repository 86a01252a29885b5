#pragma once
#include "platform/kiv/Collection.h"
#include "platform/kiv/Entity.h"

// An entity declares its attributes, a line each:
//
//   KIV_KEY(T, x)          x(); the entity's constructor takes it
//   KIV_VALUE(T, x, init)  x()  xIs(value)
//   KIV_SET(K, x)          x() to walk  xs() counts  xHas(k)  xIs(k)  xDel(k) -> bool  xDelAll()
//                          xNotice(k) announces a member that stays as it is
//   KIV_MAP(K, V, x)       x() to walk [k, v]  xs()  xHas(k)  x(k), xDel(k) -> V or V{}  xIs(k, v)  xDelAll()
//                          xFind(k) -> const V*, null when absent, valid until the map next changes
//   KIV_ENTRIES(E, x)      x() to walk  xs()  xHas(k)  x(k), xDel(k) -> Ptr<E> or null  xIs(k) finds or creates
//                          xDelAll()
//   KIV_NOTICES(K, x)      only xAttr, for an entity that stores the set in its own way and tells of each change by
//                          publish(xAttr::id(), &k, nullptr)
//
// Every real change is published; an equal write, or the removal of what is absent, is none. `xAttr` names the
// attribute to watches.

namespace Kiv {

template <class Attribute>
inline const uint32_t attributeId = attributeIdOf(typeid(Attribute));

template <class K>
struct SetMember {
  K k;
  const K& key() const { return k; }
};
template <class K, class V>
struct MapMember {
  K k;
  V value;
  const K& key() const { return k; }
};
// Set and Map only store: KIV_SET and KIV_MAP keep their members in them and publish the changes. Machines use them for
// private data.
template <class K>
using Set = Collection<SetMember<K>>;
template <class K, class V>
using Map = Collection<MapMember<K, V>>;

template <class E>
struct EntryMember {
  Ptr<E> entry;
  const typename E::KeyType& key() const { return entry->kivKey(); }
};

// The storage of KIV_ENTRIES: entities by key. create() links an entry to the collection's owner, so that machines
// which watch the owner are also told of changes inside the entry.
template <class E>
class Entries : public Collection<EntryMember<E>> {
 public:
  using Key = typename E::KeyType;
  ~Entries() {
    if (place_) place_->owner = nullptr;
  }
  Ptr<E> entry(const Key& key) const {
    auto* member = this->find(key);
    return member ? member->entry : nullptr;
  }
  Ptr<E> create(const Key& key, const Entity* owner, uint32_t attribute) {
    if (!place_) place_ = Lumo::make<Entity::Place>(owner, attribute);
    Ptr<E> entry = Lumo::make<E>(key);
    static_cast<Entity&>(*entry).place_ = place_;
    this->insert({entry});
    return entry;
  }
  std::optional<EntryMember<E>> remove(const Key& key) {
    auto member = this->take(key);
    if (member) static_cast<Entity&>(*member->entry).place_ = nullptr;
    return member;
  }

 private:
  Ptr<Entity::Place> place_;
};

// What range-for gives for each member of a collection: the member itself, its key, or the entity that it holds.
struct ShowMember {
  const auto& operator()(const auto& member) const { return member; }
};
struct ShowKey {
  const auto& operator()(const auto& member) const { return member.k; }
};
struct ShowEntry {
  auto& operator()(const auto& member) const { return *member.entry; }
};
struct ShowConstEntry {
  const auto& operator()(const auto& member) const { return *member.entry; }
};

// Makes a collection usable in range-for. The collection may change, or be destroyed, during the loop.
template <class C, class Show = ShowMember>
class Range {
 public:
  explicit Range(const C& collection) : collection_(collection) {}
  struct End {};
  struct Iterator {
    typename C::Walk walk;
    decltype(auto) operator*() const { return Show()(*walk); }
    void operator++() { walk.next(); }
    bool operator!=(End) const { return walk.valid(); }
  };
  Iterator begin() const { return Iterator{typename C::Walk(collection_)}; }
  End end() const { return {}; }

 private:
  const C& collection_;
};

template <class K>
using SetRange = Range<Set<K>, ShowKey>;
template <class K, class V>
using MapRange = Range<Map<K, V>>;
template <class E>
using EntryRange = Range<Collection<EntryMember<E>>, ShowEntry>;
template <class E>
using ConstEntryRange = Range<Collection<EntryMember<E>>, ShowConstEntry>;

}  // namespace Kiv

#define KIV_NOTICES(K, x)                                      \
  struct x##Attr {                                             \
    using Key = K;                                             \
    using Before = void;                                       \
    static uint32_t id() { return Kiv::attributeId<x##Attr>; } \
  };

#define KIV_KEY(T, x)                      \
 public:                                   \
  using KeyType = T;                       \
  const T& x() const { return x##_; }      \
  const T& kivKey() const { return x##_; } \
                                           \
 private:                                  \
  const T x##_;

#define KIV_VALUE(T, x, ...)                                       \
 public:                                                           \
  struct x##Attr {                                                 \
    using Before = T;                                              \
    static uint32_t id() { return Kiv::attributeId<x##Attr>; }     \
    static const T& get(const auto& entity) { return entity.x(); } \
  };                                                               \
  const T& x() const { return x##_; }                              \
  void x##Is(T value) {                                            \
    if (x##_ == value) return;                                     \
    std::swap(x##_, value);                                        \
    publish(x##Attr::id(), nullptr, &value);                       \
  }                                                                \
                                                                   \
 private:                                                          \
  T x##_{__VA_ARGS__};

#define KIV_SET(K, x)                                           \
 public:                                                        \
  struct x##Attr {                                              \
    using Key = K;                                              \
    using Before = void;                                        \
    static uint32_t id() { return Kiv::attributeId<x##Attr>; }  \
    static auto of(const auto& entity) { return entity.x(); }   \
  };                                                            \
  Kiv::SetRange<K> x() const { return Kiv::SetRange<K>(x##_); } \
  uint32_t x##s() const { return x##_.size(); }                 \
  bool x##Has(const K& key) const { return x##_.find(key); }    \
  void x##Is(const K& key) {                                    \
    if (x##_.find(key)) return;                                 \
    const K copy = x##_.insert({key})->k;                       \
    publish(x##Attr::id(), &copy, nullptr);                     \
  }                                                             \
  bool x##Del(const K& key) {                                   \
    const auto gone = x##_.take(key);                           \
    if (gone) publish(x##Attr::id(), &gone->k, nullptr);        \
    return gone.has_value();                                    \
  }                                                             \
  void x##Notice(const K& key) {                                \
    const K copy = key;                                         \
    publish(x##Attr::id(), &copy, nullptr);                     \
  }                                                             \
  void x##DelAll() {                                            \
    if (!observed()) return x##_.clear();                       \
    for (const K& key : x()) x##Del(key);                       \
  }                                                             \
                                                                \
 private:                                                       \
  Kiv::Set<K> x##_;

#define KIV_MAP(K, V, x)                                              \
 public:                                                              \
  struct x##Attr {                                                    \
    using Key = K;                                                    \
    using Before = V;                                                 \
    static uint32_t id() { return Kiv::attributeId<x##Attr>; }        \
    static auto of(const auto& entity) { return entity.x(); }         \
    static V at(const auto& holder, K k) { return holder.x(k); }      \
  };                                                                  \
  Kiv::MapRange<K, V> x() const { return Kiv::MapRange<K, V>(x##_); } \
  uint32_t x##s() const { return x##_.size(); }                       \
  const V* x##Find(const K& key) const {                              \
    auto* member = x##_.find(key);                                    \
    return member ? &member->value : nullptr;                         \
  }                                                                   \
  V x(const K& key) const {                                           \
    auto* value = x##Find(key);                                       \
    return value ? *value : V{};                                      \
  }                                                                   \
  bool x##Has(const K& key) const { return x##_.find(key); }          \
  void x##Is(const K& key, V value) {                                 \
    const K copy = key;                                               \
    if (auto* member = x##_.find(key)) {                              \
      if (member->value == value) return;                             \
      std::swap(member->value, value);                                \
      publish(x##Attr::id(), &copy, &value);                          \
    } else {                                                          \
      x##_.insert({key, std::move(value)});                           \
      publish(x##Attr::id(), &copy, nullptr);                         \
    }                                                                 \
  }                                                                   \
  V x##Del(const K& key) {                                            \
    auto gone = x##_.take(key);                                       \
    if (!gone) return V{};                                            \
    publish(x##Attr::id(), &gone->k, &gone->value);                   \
    return std::move(gone->value);                                    \
  }                                                                   \
  void x##DelAll() {                                                  \
    if (!observed()) return x##_.clear();                             \
    for (const auto& member : x()) x##Del(member.k);                  \
  }                                                                   \
                                                                      \
 private:                                                             \
  Kiv::Map<K, V> x##_;

#define KIV_ENTRIES(E, x)                                                                     \
 public:                                                                                      \
  struct x##Attr {                                                                            \
    using Entry = E;                                                                          \
    using Key = typename E::KeyType;                                                          \
    using Before = E;                                                                         \
    static uint32_t id() { return Kiv::attributeId<x##Attr>; }                                \
    static auto of(const auto& entity) { return entity.x(); }                                 \
    static Kiv::Ptr<const E> at(const auto& entity, const Key& key) { return entity.x(key); } \
  };                                                                                          \
  Kiv::ConstEntryRange<E> x() const { return Kiv::ConstEntryRange<E>(x##_); }                 \
  Kiv::EntryRange<E> x() { return Kiv::EntryRange<E>(x##_); }                                 \
  uint32_t x##s() const { return x##_.size(); }                                               \
  bool x##Has(const typename E::KeyType& key) const { return x##_.find(key); }                \
  Kiv::Ptr<const E> x(const typename E::KeyType& key) const { return x##_.entry(key); }       \
  Kiv::Ptr<E> x(const typename E::KeyType& key) { return x##_.entry(key); }                   \
  Kiv::Ptr<E> x##Is(const typename E::KeyType& key) {                                         \
    if (auto entry = x##_.entry(key)) return entry;                                           \
    auto entry = x##_.create(key, this, x##Attr::id());                                       \
    publish(x##Attr::id(), &entry->kivKey(), nullptr);                                        \
    return entry;                                                                             \
  }                                                                                           \
  Kiv::Ptr<E> x##Del(const typename E::KeyType& key) {                                        \
    auto gone = x##_.remove(key);                                                             \
    if (!gone) return nullptr;                                                                \
    publish(x##Attr::id(), &gone->key(), gone->entry.get());                                  \
    return std::move(gone->entry);                                                            \
  }                                                                                           \
  void x##DelAll() {                                                                          \
    for (const E& entry : x()) x##Del(entry.kivKey());                                        \
  }                                                                                           \
                                                                                              \
 private:                                                                                     \
  Kiv::Entries<E> x##_;
