#pragma once
#include <array>
#include <deque>

#include "platform/zok/TaskScheduler.h"

namespace Zok {

// Long walks of a machine, one after the other, in slices that leave the event loop free in between.
//
//   walks_.add(lfib_->viaSet(), [this](const LfibViaSet& viaSet) { handleViaSet(viaSet.key()); });
//
// The collection may change or be destroyed meanwhile. A walk visits each member that stays; one that is added during
// the walk may be visited or not.
class WalkQueue {
 public:
  WalkQueue(Kiv::StateMachine* owner, Ptr<TaskScheduler> scheduler, std::string name)
      : task_(owner, std::move(scheduler), std::move(name), [this] { run(); }) {}

  // `members` is anything that range-for goes through. done() is called after the last of them.
  template <class Members, class F>
  void add(const Members& members, F f, std::function<void()> done = {}) {
    walks_.push_back(Lumo::make<WalkOver<Members, F>>(members, std::move(f), std::move(done)));
    task_.scheduleTask();
  }
  // For a walk that the same line of code may request many times. If the walk of an earlier request has not begun yet,
  // the new one replaces it. So at most one is under way, and one waits.
  template <class Members, class F>
  void addOnce(const Members& members, F f, std::function<void()> done = {}) {
    for (Ptr<Walk>& walk : walks_) {
      if (walk->begun || !dynamic_cast<WalkOver<Members, F>*>(walk.get())) continue;
      walk = Lumo::make<WalkOver<Members, F>>(members, std::move(f), std::move(done));
      return;
    }
    add(members, std::move(f), std::move(done));
  }
  // Calls f after all walks that have been added so far.
  void then(std::function<void()> f) {
    add(std::array{std::move(f)}, [](const auto& step) { step(); });
  }

  // Gives up all walks.
  void clear() { walks_.clear(); }
  bool empty() const { return walks_.empty(); }

 private:
  struct Walk : Lumo::Object {
    explicit Walk(std::function<void()> end) : done(std::move(end)) {}
    virtual bool valid() const = 0;
    virtual void next() = 0;
    const std::function<void()> done;
    bool begun = false;
  };
  template <class Members, class F>
  struct WalkOver final : Walk {
    WalkOver(const Members& range, F step, std::function<void()> end)
        : Walk(std::move(end)), members(range), at(members.begin()), f(std::move(step)) {}
    bool valid() const override { return at != members.end(); }
    void next() override {
      f(*at);
      ++at;
    }
    const Members members;
    decltype(members.begin()) at;
    F f;
  };

  void run() {
    while (!walks_.empty() && task_.ownerReacts()) {
      const Ptr<Walk> walk = walks_.front();
      if (!walk->valid()) {
        walks_.pop_front();
        if (walk->done) walk->done();
        continue;
      }
      walk->begun = true;
      walk->next();
      if (task_.taskScheduler()->taskShouldYield()) break;
    }
    if (!walks_.empty()) task_.scheduleTask();
  }

  std::deque<Ptr<Walk>> walks_;
  WorkTask task_;
};

}  // namespace Zok
