#pragma once

namespace Kiv {

// True while Kiv::abandon() ends objects as a crash does. Code that runs then must withdraw nothing that an agent has
// published.
bool abandoning();

}  // namespace Kiv
