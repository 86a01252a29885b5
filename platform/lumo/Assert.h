#pragma once
#include <string>
#include <string_view>

namespace Lumo {

using String = std::string;

// Prints the text and ends the process. Only for a contradiction in the agent's own state: no input from other agents,
// the configuration or the network may end the process.
[[noreturn]] void fatal(std::string_view text);

}  // namespace Lumo

// Ends the process unless the condition holds; the text is the condition as it is written.
#define LUMO_ASSERT(...)                             \
  do {                                               \
    if (!(__VA_ARGS__)) ::Lumo::fatal(#__VA_ARGS__); \
  } while (false)
