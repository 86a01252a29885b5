#pragma once
#include <functional>
#include <vector>

#include "testbed/Router.h"
#include "testbed/random/Dice.h"

namespace Testbed {

// Entries of other agents' shared tables become unreadable, for their writers too and without any notice. Some time
// later they can be read again, and their writers publish them anew.
class RandomCorruption : Dice {
 public:
  RandomCorruption(const Router& router, std::mt19937& numbers);

  void change();
  // No entry is corrupt.
  void mend();

 private:
  template <class Table, class Entity>
  void add(const Ptr<Entity>& entity, typename KivMemtab::Table<typename Table::Before>::Control& control);
  void repairOne();

  std::vector<std::function<void()>> corruptions_;  // one for each table
  std::vector<std::function<void()>> repairs_;      // one for each corrupt entry
};

}  // namespace Testbed
