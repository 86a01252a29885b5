#pragma once
#include <array>
#include <cstdint>
#include <string>

// The ring file keeps the newest messages of every level: each level has a ring of its own, so that talkative levels
// never push out rare ones. It is mapped into memory, so what has been written survives the end of the process, however
// that comes. `ringlog FILE` prints it.
namespace Ringlog {

using Sizes = std::array<uint32_t, 10>;  // of the rings of levels 0 to 9, in KiB

// Opens the ring file, and from then on every trace of the process goes there. Without sizes the rings are equal. "%d"
// in the name stands for the process id. The folder is that of the environment variable RINGLOGDIR, else the current
// one. A file of that name that an earlier process has left stays as NAME.old. When the file cannot be made, that is
// reported, and there is no ring. When another program cuts off or overwrites the file, the trace goes on in a new one.
// A second call with the same name goes on in the same file.
//
// The other arguments belong to the fixed form of the call and have no effect.
void initialize(const std::string& fileName, const Sizes* sizes, const char*, int, int, int, bool, unsigned);

}  // namespace Ringlog
