#pragma once
#include <cstdint>

namespace Cspf::Lfa {

// Names a repair path among the results of CSPF.
using PqIdx = uint16_t;
inline constexpr PqIdx kNoPqIdx = 0xffff;

}  // namespace Cspf::Lfa
