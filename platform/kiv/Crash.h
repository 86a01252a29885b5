#pragma once

namespace Kiv {

// True inside abandon(): whatever ends now has to leave the stores as they are.
bool abandoning();

}  // namespace Kiv
