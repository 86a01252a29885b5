#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>

#include "platform/trace/RingFile.h"

// Prints a ring file as text: ringlog FILE [LEVELS [MODULE]]
int main(int count, char** arguments) {
  if (count < 2 || count > 4) {
    std::fprintf(stderr,
                 "usage: ringlog FILE [LEVELS [MODULE]]\n"
                 "Prints the messages of a ring file in the order of time: all, or those of some levels (\"89\")\n"
                 "or of one module.\n");
    return 2;
  }
  std::ifstream input(arguments[1], std::ios::binary);
  std::string file(std::istreambuf_iterator<char>(input), {});
  const char* levels = count > 2 ? arguments[2] : "0123456789";
  const char* module = count > 3 ? arguments[3] : nullptr;

  auto lines = Trace::readRingFile(file);
  if (lines.empty()) {
    std::fprintf(stderr, "ringlog: no messages in %s\n", arguments[1]);
    return 1;
  }
  for (auto& line : lines)
    if (std::strchr(levels, '0' + line.level) && (!module || line.module == module)) std::puts(line.text().c_str());
  return 0;
}
