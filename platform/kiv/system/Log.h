#pragma once
#include <string_view>

#include "platform/kiv/value/Enum.h"

namespace Kiv {

KIV_ENUM(LogSeverity, uint8_t, error = 3, warning = 4)

inline constexpr char NoActionRequired[] = "No action is required.";

// A message for the operator. It has one place for what it is about: "%s" for a text, or "%u" for a number.
struct LogHandle {
  const char* name;
  LogSeverity severity;
  const char* format;
  const char* explanation;
  const char* recommendedAction;
};

// Writes the message in one line of error output, with its explanation; tests take it over with Lumo::ReportedLines.
// Of one message about one thing, ten are written in a second, and the last of them says that others may follow.
void log(const LogHandle& handle, std::string_view about);
void log(const LogHandle& handle, uint32_t about);

// For tests: as if a second had passed since the last message.
void logPauses();

}  // namespace Kiv
