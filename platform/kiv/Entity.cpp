/*
 * Carries a change of an attribute to the watches on the entity itself and on up to two owners
 * above it. The publishing entity builds one path for each level, and the hub there looks for
 * watches with an equal path. Reactions may add or remove watches meanwhile, so a hub only empties
 * places while it fires and erases them afterwards.
 */
#include "platform/kiv/Entity.h"

#include <map>
#include <typeindex>

#include "platform/kiv/StateMachine.h"

namespace Kiv {

uint32_t attributeIdOf(const std::type_info& attribute) {
  static std::map<std::type_index, uint32_t> ids;
  // Numbers start at 1, which leaves 0 for the unused levels of a path.
  return ids.emplace(attribute, ids.size() + 1).first->second;
}

void Hub::add(const AttributePath& path, Ptr<Watch> watch) {
  places_.push_back({path, std::move(watch)});
  // Numbers 64 apart, such as 1 and 65, share a bit, and remove() clears none, so a set bit is
  // only a hint.
  attributes_ |= uint64_t{1} << (path[0] % 64);
}

void Hub::remove(const Watch* watch) {
  for (Place& place : places_)
    if (place.watch.get() == watch) {
      place.watch = nullptr;
      unpacked_ = true;
    }
  pack();
}

void Hub::pack() {
  // Erasing during a fire(), nested ones included, would shift the places that its index counts
  // on.
  if (depth_ || !unpacked_) return;
  std::erase_if(places_, [](const Place& place) { return !place.watch; });
  unpacked_ = false;
}

// Publishing spends most of its time here, passing over the watches of other attributes. So the numbers are compared
// one by one: the == of std::array would call memcmp().
size_t Hub::find(const AttributePath& path, size_t i, size_t end) const {
  const Place* places = places_.data();
  while (i < end && !(places[i].path[0] == path[0] && places[i].path[1] == path[1] && places[i].path[2] == path[2]))
    ++i;
  return i;
}

void Hub::fire(const Change& change) noexcept {
  ++depth_;
  // A watch added by a reaction lies behind this end and misses the present change.
  const size_t end = places_.size();
  for (size_t i = find(change.path, 0, end); i < end; i = find(change.path, i + 1, end)) {
    if (!places_[i].watch || !places_[i].watch->owner_->reacts()) continue;
    // The reaction may remove its own watch; these references keep it and its machine until the
    // call returns.
    const Ptr<Watch> watch = places_[i].watch;
    const Ptr<StateMachine> machine(watch->owner_);
    watch->fire(change);
  }
  --depth_;
  pack();
}

Hub& Entity::hub() const {
  if (!hub_) hub_ = Lumo::make<Hub>();
  return *hub_;
}

bool Entity::observed() const {
  for (const Entity* entity = this; entity; entity = entity->owner())
    if (entity->hub_) return true;
  return false;
}

// Collects the hubs of this entity and of its owners before it calls any: a reaction may remove the entity from its
// collection.
void Entity::publish(uint32_t attribute, const void* key, const void* before) const {
  const Entity* const owner = this->owner();
  if (!owner) {
    if (!hub_ || !hub_->mayWatch(attribute)) return;
    const Ptr<const Entity> self(this);
    return Ptr<Hub>(hub_)->fire({{attribute, 0, 0}, key, before, {}});
  }
  struct Stop {
    Ptr<Hub> hub;
    Change change;
  };
  std::array<Stop, 3> stops;
  size_t count = 0;
  Change change{{attribute, 0, 0}, key, before, {}};
  const Entity* entity = this;
  for (size_t level = 1;; ++level) {
    if (entity->hub_ && entity->hub_->mayWatch(attribute)) stops[count++] = {entity->hub_, change};
    const Entity* const next = entity->owner();
    if (!next || level == stops.size()) break;
    change.path[level] = entity->place_->attribute;
    // The outer entity comes first: one level up the entries are {this, null}, two levels up
    // {owner, this}.
    change.entries = {entity, change.entries[0]};
    entity = next;
  }
  if (!count) return;
  const Ptr<const Entity> inner(this), outer(owner);
  for (size_t i = 0; i < count; ++i) stops[i].hub->fire(stops[i].change);
}

}  // namespace Kiv
