#include "platform/memtab/Table.h"

#include <cstdio>

namespace KivMemtab {

void CollectionControl::doCorruptionDetected(const std::string& message) {
  if (++corruptions_ == 1) std::fprintf(stderr, "%s\n", message.c_str());
}

}  // namespace KivMemtab
