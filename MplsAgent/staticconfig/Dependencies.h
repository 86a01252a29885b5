#pragma once
#include <deque>

#include "platform/kiv/TwoWayRelation.h"
#include "platform/zok/WalkQueue.h"

namespace MplsAgent {

// Who depends on what: routes on next hops, tunnels on interfaces. One next hop may have 100,000 routes, so the users
// of what has changed are woken in slices of the event loop.
template <class User, class Used>
class Dependencies : public Kiv::TwoWayRelation<User, Used> {
 public:
  Dependencies(Kiv::StateMachine* owner, Lumo::Ptr<Zok::TaskScheduler> scheduler, const std::string& name,
               std::function<void(const User&)> wake)
      : Kiv::TwoWayRelation<User, Used>(name), wake_(std::move(wake)), walk_(owner, std::move(scheduler), name) {}

  // Changes that come while it waits for its turn count once. False when there is no user.
  bool wakeUsersOf(const Used& used) {
    if (!this->valueHas(used)) return false;
    if (waiting_.find(used)) return true;
    waiting_.insert({used});
    order_.push_back(used);
    if (walk_.empty()) walkNext();
    return true;
  }

 private:
  void walkNext() {
    if (order_.empty()) return;
    const Used used = std::move(order_.front());
    order_.pop_front();
    waiting_.take(used);
    walk_.add(this->keys(used), std::cref(wake_), [this] { walkNext(); });
  }

  const std::function<void(const User&)> wake_;
  Kiv::Collection<Kiv::SetMember<Used>> waiting_;
  std::deque<Used> order_;
  Zok::WalkQueue walk_;
};

}  // namespace MplsAgent
