#pragma once
#include <string>

namespace Cell {

// Some entities of the corestore (see AgentBase::CAgent) exist once for each forwarding cell. This is the path of such
// an entity: path("agent/startupStatus/Mpls", 0) gives "cell/0/agent/startupStatus/Mpls".
inline std::string path(const std::string& path, unsigned cell) { return "cell/" + std::to_string(cell) + "/" + path; }

}  // namespace Cell
