#pragma once
#include <string>
#include <string_view>

namespace Lumo {

using String = std::string;

// Ends the process with this text. For inconsistencies of the agent's own; what other agents, the configuration or the
// network say never ends it.
[[noreturn]] void fatal(std::string_view text);

}  // namespace Lumo

// Ends the process unless the condition holds; the text is the condition as it is written.
#define LUMO_ASSERT(...)                             \
  do {                                               \
    if (!(__VA_ARGS__)) ::Lumo::fatal(#__VA_ARGS__); \
  } while (false)
