#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/kiv/TwoWayRelation.h"
#include "platform/zok/FanOut.h"

namespace MplsAgent {

// What each entry depends on: a route (User) on its next hops (Used), a tunnel on its interfaces. wake() is called for
// each user of what has changed: at once for a few, in slices of the event loop for many, as one next hop may have
// 100,000 routes.
template <class User, class Used>
class Dependencies : public Kiv::TwoWayRelation<User, Used> {
 public:
  Dependencies(Kiv::StateMachine* owner, Ptr<Zok::TaskScheduler> scheduler, const std::string& name,
               std::function<void(const User&)> wake)
      : Kiv::TwoWayRelation<User, Used>(name),
        users_(owner, std::move(scheduler), name, this->reverse(),
               [wake = std::move(wake)](const Used&, const User& user) { wake(user); }) {}

  // Calls wake() for each user of `used`. Returns false when there is none.
  bool wakeUsersOf(const Used& used) {
    if (!this->valueHas(used)) return false;
    users_.add(used);
    return true;
  }

 private:
  Zok::FanOut<Used, User> users_;
};

}  // namespace MplsAgent
