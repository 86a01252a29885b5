#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace Trace {

// A message as people read it.
struct Line {
  int64_t time;  // nanoseconds since 1970
  std::string module;
  int level;
  std::string message;

  // "2031-05-01 12:00:00.123456 FecConfigSm 9 handleViaAdd: FEC protected", in local time, without an end of line.
  std::string text() const;
};

// The text with the values in the places of its "{}". Values without a "{}" follow it, separated by blanks.
std::string withValues(std::string_view text, const std::vector<std::string>& values);

// The text as one line that is safe to print on a terminal: control characters, and all beyond ASCII, become blanks.
std::string harmless(std::string text);

// The name of the function whose signature this is: with one part "handleVia", with two "FecSm::handleVia". Code inside
// a lambda belongs to the function around it.
std::string_view functionName(std::string_view signature, int parts);

}  // namespace Trace
