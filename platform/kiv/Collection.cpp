#include "platform/kiv/Collection.h"

#include <sys/mman.h>

#include <cstdlib>
#include <memory>
#include <new>

namespace Kiv {

// Look-ups in a large table touch memory all over it. Huge pages, where the system grants them, save most of the
// address translation.
void* allocateMembers(size_t bytes) {
  void* memory = std::malloc(bytes);
  if (!memory) throw std::bad_alloc();
  constexpr size_t kHugePage = 2 << 20;
  void* start = memory;
  size_t room = bytes;
  if (std::align(kHugePage, kHugePage, start, room)) madvise(start, room / kHugePage * kHugePage, MADV_HUGEPAGE);
  return memory;
}

}  // namespace Kiv
