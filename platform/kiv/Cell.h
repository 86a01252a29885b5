#pragma once
#include <string>

namespace Cell {

// Where the corestore (see AgentBase::CAgent) has an entity for each forwarding cell: the path of the one for this
// cell, such as "cell/0/agent/startupStatus/Mpls".
inline std::string path(const std::string& path, unsigned cell) { return "cell/" + std::to_string(cell) + "/" + path; }

}  // namespace Cell
