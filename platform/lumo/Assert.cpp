/*
 * Prints a message by its length, since a string_view needn't end in a zero byte, and then aborts.
 */
#include "platform/lumo/Assert.h"

#include <cstdio>
#include <cstdlib>

namespace Lumo {

void fatal(std::string_view text) {
  std::fprintf(stderr, "%.*s\n", static_cast<int>(text.size()), text.data());
  std::abort();
}

}  // namespace Lumo
