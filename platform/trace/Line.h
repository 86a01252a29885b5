#pragma once
#include <cstdint>
#include <string>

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

// The name of the function whose signature this is: with one part "handleVia", with two "FecSm::handleVia". Code inside
// a lambda belongs to the function around it.
std::string_view functionName(std::string_view signature, int parts);

}  // namespace Trace
