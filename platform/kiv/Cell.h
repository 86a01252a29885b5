#pragma once
#include <string>

namespace Cell {

// A path of the central database as one forwarding cell has it for itself.
inline std::string path(const std::string& path, unsigned cell) { return "cell/" + std::to_string(cell) + "/" + path; }

}  // namespace Cell
