#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "platform/trace/RingFile.h"

static bool read(const char* path, std::string& content) {
  std::FILE* file = std::fopen(path, "rb");
  if (!file) return false;
  char part[1 << 16];
  while (const size_t size = std::fread(part, 1, sizeof(part), file)) content.append(part, size);
  const bool complete = !std::ferror(file);
  std::fclose(file);
  return complete;
}

// Prints a ring file as text.
int main(int count, char** arguments) {
  const bool help = count == 2 && std::strcmp(arguments[1], "--help") == 0;
  if (help || count < 2 || count > 4) {
    std::fprintf(help ? stdout : stderr,
                 "usage: ringlog FILE [LEVELS [MODULE]]\n"
                 "Prints the messages of a ring file in the order of time: all, or those of some levels (\"89\")\n"
                 "or of one module.\n");
    return help ? 0 : 2;
  }
  constexpr char kAllLevels[] = "0123456789";
  const char* levels = count > 2 ? arguments[2] : kAllLevels;
  const char* module = count > 3 ? arguments[3] : nullptr;
  if (!*levels || levels[std::strspn(levels, kAllLevels)]) {
    std::fprintf(stderr, "ringlog: levels are digits, such as 89, and not \"%s\"\n", levels);
    return 2;
  }
  std::string file;
  if (!read(arguments[1], file)) {
    std::fprintf(stderr, "ringlog: can't read %s: %s\n", arguments[1], std::strerror(errno));
    return 1;
  }

  auto lines = Trace::readRingFile(file);
  if (lines.empty()) {
    std::fprintf(stderr, "ringlog: no messages in %s\n", arguments[1]);
    return 1;
  }
  if (module && std::none_of(lines.begin(), lines.end(), [&](auto& line) { return line.module == module; })) {
    std::fprintf(stderr, "ringlog: no messages of module %s in %s\n", module, arguments[1]);
    return 1;
  }
  for (auto& line : lines)
    if (std::strchr(levels, '0' + line.level) && (!module || line.module == module)) std::puts(line.text().c_str());
  if (std::fflush(stdout) == 0 && !std::ferror(stdout)) return 0;
  std::fprintf(stderr, "ringlog: can't write: %s\n", std::strerror(errno));
  return 1;
}
