#pragma once
#include <csignal>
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

  // Closes the present file and makes a new one. A failure is reported, and leaves the process without a ring file.
  void open(const std::string& path, const Ringlog::Sizes& sizes);
  void close();
  const std::string& path() const { return path_; }

  // See beginRecord() and endRecord().
  char* begin(Point& point, const char* text, void (*addForm)(std::string&));
  void end(const Point& point, char* end, RecordPlace* place);
  // Adds the duration to the record of a handler, unless that is overwritten or belongs to an earlier file.
  void finish(const RecordPlace& record);

 private:
  struct Ring {
    char* begin;
    uint64_t lastPlace;  // the last place in the ring where a record may begin
    uint64_t lap;
    RingFileHeader::Ring* state;
  };

  char* map(const std::string& path, size_t size);
  static void handleBusError(int signal, siginfo_t* info, void* context);
  char* beginSlowly(Point& point, const char* text, void (*addForm)(std::string&));
  char* beginAt(char* place, const Point& point);
  void describe(Point& point, const std::string& form);
  bool addPoint(std::string_view module, std::string_view beginning, std::string_view text, std::string_view form);
  uint64_t ticks();
  void calibrate();

  uint32_t file_ = 0;  // the number of the file, from 1; also raised when the file was cut off, see handleBusError()
  std::string path_;
  RingFileHeader* header_ = nullptr;       // the file in memory; null when there is none
  volatile std::sig_atomic_t cutOff_ = 0;  // set when the file was cut off, see handleBusError()
  Ringlog::Sizes sizes_{};
  size_t size_ = 0;
  uint32_t points_ = 0;  // how many points the file's table has
  Ring rings_[kLevels] = {};

  char* record_ = nullptr;  // the record that is being written
  uint64_t ticks_ = 0;      // the last reading of ticks()
  uint64_t nextCalibration_ = 0;
  int64_t startNanoseconds_ = 0;
};

}  // namespace Trace
