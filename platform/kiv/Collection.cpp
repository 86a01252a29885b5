#include "platform/kiv/Collection.h"

#include <sys/mman.h>

#include <cstdlib>
#include <new>

namespace Kiv {

// Large tables are looked up all over; huge pages spare them most of the address translation, where the system gives
// any.
void* allocateMembers(size_t bytes) {
  constexpr size_t kHugePage = 2 << 20;
  void* memory = std::malloc(bytes);
  if (!memory) throw std::bad_alloc();
  if (bytes >= 2 * kHugePage) {
    const auto start = (reinterpret_cast<uintptr_t>(memory) + kHugePage - 1) & ~(kHugePage - 1);
    const auto end = (reinterpret_cast<uintptr_t>(memory) + bytes) & ~(kHugePage - 1);
    madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
  }
  return memory;
}

}  // namespace Kiv
