#pragma once
#include <string_view>

#include "platform/kiv/value/Enum.h"

namespace Kiv {

KIV_ENUM(LogSeverity, uint8_t, error = 3, warning = 4)

inline constexpr char NoActionRequired[] = "No action is required.";

// A message for the operator. `format` has one placeholder, "%s" or "%u", for its subject, such as a FEC or a label.
struct LogHandle {
  const char* name;
  LogSeverity severity;
  const char* format;
  const char* explanation;
  const char* recommendedAction;
};

// Writes the message in one line of error output, with its explanation; tests take it over with Lumo::ReportedLines.
// At most ten lines a second are written for the same handle and `about`; the tenth says that others may be left out.
void log(const LogHandle& handle, std::string_view about);
void log(const LogHandle& handle, uint32_t about);

// For tests: lets log() count from zero again, as after a second.
void logPauses();

}  // namespace Kiv
