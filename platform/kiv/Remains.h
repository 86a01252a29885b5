#pragma once
#include <functional>

namespace Kiv {

// What is left of large collections that were cleared or destroyed, or have become nearly empty: members that can't be
// found any more, and storage. To destroy a million takes longer than the event loop may be kept busy, so the loop does
// that in slices, between its tasks. Without an event loop they are destroyed at once.
//
// A machine has to run its handleDelete() at once, so don't keep machines in large collections.
class Remains {
 public:
  // Each event loop (Zok::TaskScheduler) holds a Collector and calls destroySome(). The last Collector to end destroys
  // all that is left.
  class Collector {
   public:
    Collector();
    ~Collector();
    Collector(const Collector&) = delete;
    Collector& operator=(const Collector&) = delete;
  };

  static bool collected();
  // The given function destroys some members at each call, and returns false when none is left.
  static void add(std::function<bool()> destroySome);
  static bool any();
  static void destroySome();
};

}  // namespace Kiv
