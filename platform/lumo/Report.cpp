/*
 * Sends each line to the newest living ReportedLines, or to standard error when there is none;
 * outer_ links these objects into a stack, so they must end in reverse order of creation.
 */
#include "platform/lumo/Report.h"

#include <cstdio>

namespace Lumo {
namespace {
ReportedLines* taker = nullptr;
}  // namespace

void report(std::string_view line) {
  if (taker)
    taker->lines_.emplace_back(line);
  else
    std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
}

ReportedLines::ReportedLines() : outer_(std::exchange(taker, this)) {}
ReportedLines::~ReportedLines() { taker = outer_; }

}  // namespace Lumo
