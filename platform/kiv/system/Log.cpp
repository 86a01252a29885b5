/*
 * Builds a line of text from a message and its subject and reports it, unless the same pair has
 * used up its share of the present second.
 */
#include "platform/kiv/system/Log.h"

#include <chrono>
#include <map>
#include <string>

#include "platform/lumo/Report.h"

namespace Kiv {
namespace {

using Clock = std::chrono::steady_clock;
constexpr int kLinesASecond = 10;

// How often log() was called in the present second, by the name of the message and what it is about.
struct Written {
  // The second starts with the first call after the last one ran out, and is shared by all
  // messages.
  Clock::time_point since;
  std::map<std::pair<std::string_view, std::string>, int> lines;
};
Written& written() {
  static Written all;
  return all;
}

}  // namespace

void log(const LogHandle& handle, std::string_view about) {
  auto& [since, lines] = written();
  if (const auto now = Clock::now(); now - since >= std::chrono::seconds(1)) {
    since = now;
    lines.clear();
  }
  // Calls 1 to 9 are written plainly, the 10th with the added remark, and the 11th returns below.
  const int count = ++lines[{handle.name, std::string(about)}];
  if (count > kLinesASecond) return;

  std::string text = handle.format;
  // Replaces one placeholder of two characters, once, so a '%' within `about` stays as it is.
  if (const size_t place = text.find('%'); place != text.npos) text.replace(place, 2, about);
  std::string line = stringValue(handle.severity) + ' ' + handle.name + ": " + text + ".  " + handle.explanation +
                     "  " + handle.recommendedAction;
  if (count == kLinesASecond) line += "  Others like it may be left out for a second.";
  Lumo::report(line);
}

void log(const LogHandle& handle, uint32_t about) { log(handle, std::to_string(about)); }

// Only moves the start back; the next log() then clears the counts.
void logPauses() { written().since = {}; }

}  // namespace Kiv
