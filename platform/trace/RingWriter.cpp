#include "platform/trace/RingWriter.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "platform/trace/Modules.h"

namespace Trace {
namespace {

template <class Clock>
int64_t nanoseconds() {
  return std::chrono::nanoseconds(Clock::now().time_since_epoch()).count();
}

// A number that a reader may need at any moment, also of what is left of this process.
void publish(uint64_t& number, uint64_t value) {
  std::atomic_ref<uint64_t>(number).store(value, std::memory_order_release);
}

// Moves what an earlier process has left out of the way. False when something else stands there.
bool makeWay(const std::string& path) {
  struct stat found;
  if (lstat(path.c_str(), &found) != 0) return errno == ENOENT;
  return S_ISREG(found.st_mode) && std::rename(path.c_str(), (path + ".old").c_str()) == 0;
}

}  // namespace

RingWriter& RingWriter::ofProcess() {
  static RingWriter* writer = [] {
    pthread_atfork(nullptr, nullptr, [] { ofProcess().close(); });  // the file stays with the parent
    return new RingWriter;  // never ends, for those who trace while the process does
  }();
  return *writer;
}

void RingWriter::open(const std::string& path, const Ringlog::Sizes& sizes) {
  close();
  int64_t startTime = nanoseconds<std::chrono::system_clock>();
  uint64_t startTicks = ticks();
  startNanoseconds_ = nanoseconds<std::chrono::steady_clock>();

  size_ = sizeof(RingFileHeader) + kPointTable;
  for (uint64_t size : sizes) size_ += std::max<uint64_t>(size, 1) * 1024;
  char* file = map(path, size_);
  if (!file) return;

  path_ = path;
  ++file_;
  header_ = new (file) RingFileHeader{};
  header_->startTime = startTime;
  header_->startTicks = startTicks;
  char* begin = file + sizeof(RingFileHeader) + kPointTable;
  for (int level = 0; level < kLevels; ++level) {
    auto& ring = header_->rings[level];
    ring.size = std::max<uint64_t>(sizes[level], 1) * 1024;
    rings_[level] = {begin, 0, &ring};
    begin += ring.size;
  }
  addPoint("?", "?: ", "");
  points_ = 1;
  calibrate();
  std::memcpy(header_->mark, kRingFileMark, sizeof(kRingFileMark));
  Modules::all().ringIs(true);
}

char* RingWriter::map(const std::string& path, size_t size) {
  if (!makeWay(path)) return nullptr;
  int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
  if (file < 0) return nullptr;
  // The space is taken now: a disk that fills up later must not end the process at a trace.
  void* memory = MAP_FAILED;
  if (posix_fallocate(file, 0, static_cast<off_t>(size)) == 0)
    memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  ::close(file);
  if (memory != MAP_FAILED) return static_cast<char*>(memory);
  unlink(path.c_str());
  return nullptr;
}

void RingWriter::close() {
  if (!header_) return;
  Modules::all().ringIs(false);
  munmap(header_, size_);
  header_ = nullptr;
  path_.clear();
}

RecordPlace RingWriter::write(Point& point, int depth, const Value* values, size_t count) {
  if (point.file != file_) describe(point, count);
  Ring& ring = rings_[point.level];
  uint64_t begin = ring.state->end;
  if (ring.state->size - begin < kMaxRecord) {
    publish(ring.state->lapEnd, begin);
    publish(ring.state->end, 0);
    ++ring.lap;
    begin = 0;
  }

  constexpr uint64_t kZeros = 0;
  char* record = ring.begin + begin;
  size_t durationSize = point.isHandler ? sizeof(uint64_t) : 0;
  std::memcpy(record, &kZeros, durationSize);
  char* limit = record + kMaxRecord - sizeof(kZeros) - sizeof(RecordEnd);
  Arguments arguments(record + durationSize, limit, Arguments::Values::asFields);
  for (size_t i = 0; i < count; ++i) values[i].addTo(arguments, values[i].object);
  size_t used = durationSize + arguments.bytes().size();
  std::memcpy(record + used, &kZeros, sizeof(kZeros));
  size_t content = (used + 7) / 8 * 8;

  RecordEnd end{.ticks = ticks(),
                .point = point.number,
                .depth = static_cast<uint16_t>(depth),
                .size = static_cast<uint16_t>(content + sizeof(RecordEnd)),
                .isHandler = point.isHandler};
  std::memcpy(record + content, &end, sizeof(end));
  publish(ring.state->end, begin + content + sizeof(end));
  if (end.ticks >= nextCalibration_) calibrate();
  return {record, ring.lap, end.ticks, file_};
}

void RingWriter::finish(const RecordPlace& record) {
  if (!header_ || record.file != file_) return;
  const Ring& ring = rings_[kHandlerLevel];
  bool isOfLapBefore = record.lap + 1 == ring.lap && record.begin >= ring.begin + ring.state->end;
  if (record.lap != ring.lap && !isOfLapBefore) return;
  uint64_t duration = ticks() - record.ticks;
  std::memcpy(record.begin, &duration, sizeof(duration));
}

// Gives the point its number in this file and adds its texts to the table.
void RingWriter::describe(Point& point, size_t values) {
  point.file = file_;
  point.number = addPoint(point.module.name(), point.beginning(values), point.text) ? points_++ : 0;
}

bool RingWriter::addPoint(std::string_view module, std::string_view beginning, std::string_view text) {
  char* table = reinterpret_cast<char*>(header_ + 1);
  uint64_t end = header_->pointTableEnd;
  if (kPointTable - end < module.size() + beginning.size() + text.size() + 3) return false;
  for (auto part : {module, beginning, text}) {
    std::memcpy(table + end, part.data(), part.size());  // the zero behind it is there already
    end += part.size() + 1;
  }
  publish(header_->pointTableEnd, end);
  return true;
}

uint64_t RingWriter::ticks() {
#if defined(__x86_64__)
  uint64_t now = __builtin_ia32_rdtsc();
#else
  uint64_t now = nanoseconds<std::chrono::steady_clock>();
#endif
  return ticks_ = std::max(ticks_, now);
}

// Measures the ticks against the clock, ever more seldom and more exactly.
void RingWriter::calibrate() {
  uint64_t elapsed = std::max<uint64_t>(ticks() - header_->startTicks, 1);
  header_->nanosecondsPerTick =
      static_cast<double>(nanoseconds<std::chrono::steady_clock>() - startNanoseconds_) / static_cast<double>(elapsed);
  nextCalibration_ = header_->startTicks + 2 * elapsed;
}

}  // namespace Trace

void Ringlog::initialize(const std::string& fileName, const Sizes* sizes, const char*, int, int, int, bool, unsigned) {
  std::string name = fileName;
  for (size_t at = 0; (at = name.find("%d", at)) != name.npos;) name.replace(at, 2, std::to_string(getpid()));
  const char* folder = std::getenv("RINGLOGDIR");
  std::string path = std::filesystem::path(folder ? folder : "") / name;

  constexpr Sizes kEqualSizes = {256, 256, 256, 256, 256, 256, 256, 256, 256, 256};
  auto& writer = Trace::RingWriter::ofProcess();
  if (path != writer.path()) writer.open(path, sizes ? *sizes : kEqualSizes);
}
