/*
 * Strikes collections off a waiting list as their controls change, and calls a handler when the
 * list is empty.
 */
#include "platform/memtab/ReadyLatch.h"

#include "platform/trace/Trace.h"

namespace KivMemtab {

TRACE_MODULE("ReadyLatch");

ReadyLatch::ReadyLatch(std::vector<Collection> collections, std::function<void()> handleReady)
    : awaited_(std::move(collections)), handleReady_(std::move(handleReady)) {
  for (const Collection& collection : awaited_) {
    watch<CollectionControl::existsAttr>(collection.control, [this] { handleControl(); });
    watch<CollectionControl::controlReadyAttr>(collection.control, [this] { handleControl(); });
    watch<CollectionControl::quiescedAttr>(collection.control, [this] { handleControl(); });
  }
}

void ReadyLatch::handleControl() {
  // A collection without a writer counts as settled whatever its other two values say. An erased
  // one isn't looked at again, even if it becomes busy later.
  std::erase_if(awaited_, [](const Collection& collection) {
    const CollectionControl& control = *collection.control;
    const bool settled = !control.exists() || (control.controlReady() && control.quiesced());
    if (settled) TRACE_DECISION("{}", collection.message);
    return settled;
  });
  // The handler is taken out before it runs, so a further notice, even one during the call, finds
  // it empty and can't run it twice.
  if (awaited_.empty() && handleReady_) std::exchange(handleReady_, nullptr)();
}

}  // namespace KivMemtab
