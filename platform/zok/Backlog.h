#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/zok/TaskScheduler.h"

namespace Zok {

// Tells whether some machines have caught up with their inputs. Their owner gives them the backlog's scheduler:
//
//   const auto import = Lumo::make<Zok::Backlog>(scheduler);
//   machines.run<ImportSm>(from, to, import->scheduler());
//
// Every ReviewQueue, WalkQueue and WorkTask on that scheduler then counts here; the machines know nothing of it. What
// counts here also counts in the backlog of the scheduler that this one was made on.
class Backlog final : public Kiv::Entity {
 public:
  explicit Backlog(const Ptr<TaskScheduler>& scheduler);

  Ptr<TaskScheduler> scheduler();

  // False as soon as work waits. When the last work has been done or given up, it becomes true in a later turn of the
  // event loop. So it stays false while a change passes from one machine to the next, or while one machine replaces
  // another.
  KIV_VALUE(bool, empty, true)

 private:
  friend class TaskScheduler;
  friend class TimerTask;
  void raise();
  void lower();
  void settle();

  uint32_t count_ = 0;
  TimerTask settleTask_;
};

}  // namespace Zok
