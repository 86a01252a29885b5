#pragma once
#include <functional>

namespace Kiv {

// What is left of large collections that have ended. Nobody finds the members any more, but to destroy a million takes
// longer than the event loop may be kept busy, so it does that in slices, between its tasks. Without an event loop they
// are destroyed at once.
//
// A machine's ending must not wait, so machines don't belong into such collections.
class Remains {
 public:
  // Whoever runs an event loop holds one of these.
  class Collector {
   public:
    Collector();
    ~Collector();
    Collector(const Collector&) = delete;
    Collector& operator=(const Collector&) = delete;
  };

  static bool collected();
  // destroySome() returns false when it is through.
  static void add(std::function<bool()> destroySome);
  static bool any();
  static void destroySome();
};

}  // namespace Kiv
