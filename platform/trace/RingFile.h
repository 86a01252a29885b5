#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/trace/Line.h"

// A ring file is, in the byte order of its machine:
//
//   RingFileHeader | table of points | ring of level 0 | ... | ring of level 9
//
// A point is a place in the code that traces (Trace::Point). The table holds for each point, in the order of their
// numbers, four texts that end with a zero: the module, the beginning of the message, its text with a "{}" for each
// argument, and the form of the arguments (Arguments.h).
// Point 0 stands for all points that found no room in the table.
//
// A ring is filled with records from its begin to its end, then from its begin again. A record is
//
//   duration, 8 bytes, for handlers only; 0 while the handler runs | arguments (Arguments.h) | zeros | RecordEnd
//
// and ends at a multiple of 8, so a ring is read backwards, from the newest record on.
namespace Trace {

constexpr uint64_t kMaxRecord = 512;
constexpr uint64_t kPointTable = 2 << 20;
constexpr char kRingFileMark[8] = {'R', 'I', 'N', 'G', 'L', 'O', 'G', '2'};

struct RingFileHeader {
  char mark[8];
  int64_t startTime;  // in nanoseconds since 1970
  uint64_t startTicks;
  double nanosecondsPerTick;
  uint64_t pointTableEnd;  // the bytes of the table that are in use
  struct Ring {
    uint64_t size;
    uint64_t end;     // where in the ring the newest record ends
    uint64_t lapEnd;  // where the last record ended before the writer went back to the begin of the ring
  } rings[10];
};

struct RecordEnd {
  uint64_t ticks;
  uint32_t point;
  uint16_t depth;
  uint16_t size : 15;  // how many bytes the whole record has, this end included
  uint16_t isHandler : 1;
};

// The messages of a ring file, in the order of time. The file may be cut off, damaged, or in use. Without a readable
// header there are none.
std::vector<Line> readRingFile(std::string_view file);

}  // namespace Trace
