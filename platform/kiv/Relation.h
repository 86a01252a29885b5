#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/kiv/Attributes.h"

namespace Kiv {

// Which values belong to which keys: a set of links.
//
//   linkIs(k, v)  linkDel(k, v) -> bool  linkHas(k, v)  links() lists them
//   values(k) to walk  keyHas(k)  keys() counts
//
// linkAttr tells watches of each link that comes or goes, keyAttr of each key that has got its first value or lost its
// last.
//
// Made for the largest tables: nearly every key has one value, which lies beside it and takes no memory of its own; a
// few have up to a million. Keys and values are small and plain.
template <class K, class V>
class Relation final : public Entity {
 public:
  using Key = K;
  using Value = V;
  struct Link {
    K key;
    V value;
    auto operator<=>(const Link&) const = default;
  };
  KIV_NOTICES(Link, link)
  KIV_NOTICES(K, key)

  explicit Relation(std::string name) : name_(std::move(name)) {}

  uint32_t keys() const { return single_.size() + several_.size(); }
  bool keyHas(const K& key) const { return single_.find(key) || several_.find(key); }

  bool linkHas(const K& key, const V& value) const {
    if (const Single* single = single_.find(key)) return single->value == value;
    const Several* several = several_.find(key);
    return several && several->values->set.find(value);
  }

  void linkIs(const K& key, const V& value) {
    const Ptr<const Entity> self(this);  // a reaction to the first notice may release this relation
    const Link link{key, value};
    if (const Single* single = single_.find(key)) {
      if (single->value == value) return;
      auto values = Lumo::make<ValueSet>();
      values->set.insert({single->value});
      values->set.insert({value});
      single_.take(link.key);
      several_.insert({link.key, std::move(values)});
    } else if (const Several* several = several_.find(key)) {
      if (!several->values->set.add({value})) return;
    } else {
      single_.insert({key, value});
      publish(keyAttr::id(), &link.key, nullptr);
    }
    publish(linkAttr::id(), &link, nullptr);
  }

  bool linkDel(const K& key, const V& value) {
    const Ptr<const Entity> self(this);
    const Link link{key, value};
    const Single* single = single_.find(key);
    const bool last = single;
    if (single) {
      if (!(single->value == value)) return false;
      single_.take(link.key);
    } else {
      const Several* several = several_.find(key);
      if (!several || !several->values->set.take(link.value)) return false;
      if (several->values->set.size() == 1) {  // the set keeps its last value for walks under way
        const V left = typename Set<V>::Walk(several->values->set)->k;
        several_.take(link.key);
        single_.insert({link.key, left});
      }
    }
    publish(linkAttr::id(), &link, nullptr);
    if (last) publish(keyAttr::id(), &link.key, nullptr);
    return true;
  }

 private:
  struct ValueSet final : Lumo::Object {
    Set<V> set;
  };

 public:
  // The values of one key. The relation may change during a walk over them, and the walk may go on in a later turn of
  // the event loop.
  class Values {
   public:
    struct End {};
    struct Iterator {
      std::optional<V> single;
      typename Set<V>::Walk walk;
      const V& operator*() const { return single ? *single : walk->k; }
      void operator++() { single ? single.reset() : walk.next(); }
      bool operator!=(End) const { return single || walk.valid(); }
    };
    Iterator begin() const { return {single_, typename Set<V>::Walk(several_ ? several_->set : kNone)}; }
    End end() const { return {}; }
    uint32_t size() const { return several_ ? several_->set.size() : single_.has_value(); }

   private:
    friend Relation;
    inline static const Set<V> kNone;
    std::optional<V> single_;
    Ptr<const ValueSet> several_;
  };
  Values values(const K& key) const {
    Values result;
    if (const Single* single = single_.find(key))
      result.single_ = single->value;
    else if (const Several* several = several_.find(key))
      result.several_ = several->values;
    return result;
  }

  std::vector<Link> links() const {
    std::vector<Link> result;
    for (typename Collection<Single>::Walk walk(single_); walk.valid(); walk.next())
      result.push_back({walk->k, walk->value});
    for (typename Collection<Several>::Walk walk(several_); walk.valid(); walk.next())
      for (const V& value : SetRange<V>(walk->values->set)) result.push_back({walk->k, value});
    return result;
  }

 private:
  // A key with one value is in single_, a key with more in several_.
  struct Single {
    K k;
    V value;
    const K& key() const { return k; }
  };
  struct Several {
    K k;
    Ptr<ValueSet> values;  // at least two
    const K& key() const { return k; }
  };
  Collection<Single> single_;
  Collection<Several> several_;

  KIV_KEY(std::string, name)
};

}  // namespace Kiv
