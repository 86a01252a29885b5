#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Lumo {

// Tells the operator, in one line on standard error, what went wrong. The line names the path, type, library or agent
// that it is about.
void report(std::string_view line);

// For tests: while an object of this class exists, report() adds its lines to it and prints nothing.
class ReportedLines {
 public:
  ReportedLines();
  ~ReportedLines();
  ReportedLines(const ReportedLines&) = delete;
  ReportedLines& operator=(const ReportedLines&) = delete;
  // Hands out what came since the last call.
  std::vector<std::string> take() { return std::exchange(lines_, {}); }

 private:
  friend void report(std::string_view line);
  ReportedLines* const outer_;
  std::vector<std::string> lines_;
};

}  // namespace Lumo
