#pragma once
#include <string>

#include "platform/trace/RingFile.h"
#include "platform/trace/Ringlog.h"
#include "platform/trace/Trace.h"

namespace Trace {

// Writes the ring file of the process. A record joins its ring in one step when it is complete, so the process may end
// at any instruction.
class RingWriter {
 public:
  static RingWriter& ofProcess();

  // Leaves the present file for a new one. When that cannot be made, there is none.
  void open(const std::string& path, const Ringlog::Sizes& sizes);
  void close();
  const std::string& path() const { return path_; }

  // Requires an open file.
  RecordPlace write(Point& point, int depth, const Value* values, size_t count);
  // Adds the duration to the record of a handler, unless that is overwritten or belongs to an earlier file.
  void finish(const RecordPlace& record);

 private:
  struct Ring {
    char* begin;
    uint64_t lap;
    RingFileHeader::Ring* state;
  };

  char* map(const std::string& path, size_t size);
  void describe(Point& point, size_t values);
  bool addPoint(std::string_view module, std::string_view beginning, std::string_view text);
  uint64_t ticks();
  void calibrate();

  uint32_t file_ = 0;  // counts the files, from 1
  std::string path_;
  RingFileHeader* header_ = nullptr;  // the file in memory; null when there is none
  size_t size_ = 0;
  uint32_t points_ = 0;  // in the table
  Ring rings_[kLevels] = {};

  uint64_t ticks_ = 0;  // the last that were read
  uint64_t nextCalibration_ = 0;
  int64_t startNanoseconds_ = 0;
};

}  // namespace Trace
