#pragma once
#include "platform/kiv/Relation.h"

namespace Kiv {

// A relation that is asked from both sides: which next hops a route uses, and which routes use a next hop.
//
// Either direction can be watched: the keyAttr of reverse() tells when a value has got its first key or lost its last.
// linkIs() and linkDel() change reverse() first: in its notices, forward() is still as before.
template <class K, class V>
class TwoWayRelation {
 public:
  using Forward = Relation<K, V>;
  using Reverse = Relation<V, K>;

  explicit TwoWayRelation(const std::string& name)
      : forward_(Lumo::make<Forward>(name)), reverse_(Lumo::make<Reverse>(name)) {}

  Ptr<const Forward> forward() const { return forward_; }
  Ptr<const Reverse> reverse() const { return reverse_; }
  typename Forward::Values values(const K& key) const { return forward_->values(key); }
  typename Reverse::Values keys(const V& value) const { return reverse_->values(value); }
  bool keyHas(const K& key) const { return forward_->keyHas(key); }
  bool valueHas(const V& value) const { return reverse_->keyHas(value); }

  void linkIs(K key, V value) {
    reverse_->linkIs(value, key);
    forward_->linkIs(key, value);
  }
  bool linkDel(K key, V value) {
    reverse_->linkDel(value, key);
    return forward_->linkDel(key, value);
  }
  // Gives the key these values and no others. New links are added before old ones are removed.
  template <class Values>
  void valuesAre(K key, const Values& now) {
    Set<V> kept;
    for (const V& value : now) {
      kept.add({value});
      linkIs(key, value);
    }
    for (const V& value : values(key))
      if (!kept.find(value)) linkDel(key, value);
  }
  void keyDel(K key) {
    for (const V& value : values(key)) linkDel(key, value);
  }

 private:
  const Ptr<Forward> forward_;
  const Ptr<Reverse> reverse_;
};

}  // namespace Kiv
