#pragma once
#include <functional>
#include <vector>

#include "platform/kiv/StateMachine.h"
#include "platform/memtab/Table.h"

namespace KivMemtab {

// Waits until some collections have settled after a switchover. A collection has settled when it has no writer, or when
// its writer has filled it and has no change under way. Each has to settle only once: the latch does not wait until all
// are at rest at the same time.
class ReadyLatch final : public Kiv::StateMachine {
 public:
  struct Collection {
    Collection(const CollectionControl& itsControl, const char* itsMessage)
        : control(&itsControl), message(itsMessage) {}
    Kiv::Ptr<const CollectionControl> control;
    const char* message;  // traced when the collection has settled
  };

  // Calls handleReady() once, when the last collection has settled: inside start() if all have settled by then, else
  // inside the notice of that collection's control.
  ReadyLatch(std::vector<Collection> collections, std::function<void()> handleReady);

 private:
  void handleInitialized() override { handleControl(); }
  void handleControl();

  std::vector<Collection> awaited_;
  std::function<void()> handleReady_;
};

}  // namespace KivMemtab
