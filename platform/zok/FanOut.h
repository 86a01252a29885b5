#pragma once

#include "platform/kiv/Relation.h"
#include "platform/zok/WalkQueue.h"

namespace Zok {

// Passes the change of a key on to all values that a relation links with it, such as from a via to its via sets: calls
// visit(key, value) at once for a few values, and for many in slices of the event loop. A key that still waits for its
// walk gets no second one.
template <class K, class V>
class FanOut {
 public:
  FanOut(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name,
         Ptr<const Kiv::Relation<K, V>> relation, std::function<void(const K&, const V&)> visit)
      : relation_(std::move(relation)),
        visit_(std::move(visit)),
        walks_(owner, std::move(scheduler), std::move(name)) {}

  // A value may be visited although its link has been removed since the request.
  void add(const K& key) {
    if (const auto values = relation_->values(key); values.size() <= kFew) {
      for (const V& value : values) visit_(key, value);
    } else if (waiting_.add({key})) {
      walks_.then([this, key] { begin(key); });
    }
  }

 private:
  static constexpr uint32_t kFew = 32;

  void begin(const K& key) {
    waiting_.take(key);
    walks_.add(relation_->values(key), [this, key](const V& value) { visit_(key, value); });
  }

  const Ptr<const Kiv::Relation<K, V>> relation_;
  const std::function<void(const K&, const V&)> visit_;
  Kiv::Set<K> waiting_;
  WalkQueue walks_;
};

}  // namespace Zok
