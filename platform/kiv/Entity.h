#pragma once
#include <array>
#include <typeinfo>
#include <vector>

#include "platform/lumo/Ptr.h"

namespace Kiv {
using Lumo::Ptr;

class Entity;
class StateMachine;

// The number of an attribute, the same in all libraries of the process, though each may have a type_info of its own for
// the attribute. Never 0, which fills the unused places of an AttributePath.
uint32_t attributeIdOf(const std::type_info& attribute);

// Which attribute has changed, as the watched entity sees it: the attribute itself, the collection that holds the
// changed entry, and the collection that holds that entry's owner. For a via of a route, watched at the table of the
// routes, this is {viaAttr, routeAttr, 0}.
using AttributePath = std::array<uint32_t, 3>;

// What happened: the changed member's key, null for a KIV_VALUE; the value or entry that was replaced or removed, null
// where there was none; and the entries on the way to the change, outermost first.
struct Change {
  AttributePath path;
  const void* key;
  const void* before;
  std::array<const Entity*, 2> entries;
};

// A machine's reaction to one attribute.
class Watch : public Lumo::Object {
 public:
  explicit Watch(StateMachine* owner) : owner_(owner) {}
  virtual void fire(const Change& change) = 0;
  // Called when the watch has been removed from its entity, for good.
  virtual void left() {}

 private:
  friend class Hub;
  StateMachine* const owner_;
};

// The watches of one entity, called in the order in which they came.
class Hub final : public Lumo::Object {
 public:
  void add(const AttributePath& path, Ptr<Watch> watch);
  void remove(const Watch* watch);
  // False when there is no watch for this attribute, true when there may be one.
  bool mayWatch(uint32_t attribute) const { return attributes_ >> (attribute % 64) & 1; }
  // An exception that escapes a reaction ends the process.
  void fire(const Change& change) noexcept;

 private:
  struct Place {
    AttributePath path;
    Ptr<Watch> watch;  // null: removed, and pack() erases the place when no fire() runs
  };
  void pack();
  // The first place from i on that watches this path, else end.
  size_t find(const AttributePath& path, size_t i, size_t end) const;
  std::vector<Place> places_;
  uint64_t attributes_ = 0;
  uint32_t depth_ = 0;
  bool unpacked_ = false;
};

// State that others watch. Its attributes are declared with the macros of platform/kiv/Attributes.h.
//
// A change reaches the watches of the entity itself, then those of its owner, the entity whose collection created it,
// then those of the owner's owner: three levels in all.
class Entity : public Lumo::Object {
 public:
  Hub& hub() const;

 protected:
  bool observed() const;
  void publish(uint32_t attribute, const void* key, const void* before) const;

 private:
  template <class>
  friend class Entries;
  // Stands for the collection that created an entity. All entries of the collection share it, and may outlive the
  // collection.
  struct Place final : Lumo::Object {
    Place(const Entity* entity, uint32_t number) : owner(entity), attribute(number) {}
    const Entity* owner;  // null when the collection has ended
    const uint32_t attribute;
  };
  const Entity* owner() const { return place_ ? place_->owner : nullptr; }

  Ptr<const Place> place_;  // stands for the collection that holds this entity; null when none does
  mutable Ptr<Hub> hub_;
};

}  // namespace Kiv
