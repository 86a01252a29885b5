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

#include "platform/lumo/Report.h"
#include "platform/trace/Modules.h"

namespace Trace {
namespace {

template <class Clock>
int64_t nanoseconds() {
  return std::chrono::nanoseconds(Clock::now().time_since_epoch()).count();
}

// Writes a number of the header. `ringlog` may read the file at any moment, also after this process has crashed.
void publish(uint64_t& number, uint64_t value) {
  std::atomic_ref<uint64_t>(number).store(value, std::memory_order_release);
}

// Renames the file that an earlier process has left, to NAME.old. False, with errno set, when that fails or the path
// holds anything but a file.
bool makeWay(const std::string& path) {
  struct stat found;
  if (lstat(path.c_str(), &found) != 0) return errno == ENOENT;
  errno = EEXIST;
  return S_ISREG(found.st_mode) && std::rename(path.c_str(), (path + ".old").c_str()) == 0;
}

RingWriter* writer = nullptr;  // never destroyed: destructors of static objects may trace
struct sigaction formerBusAction;

constexpr uint64_t kZeros = 0;
static_assert(sizeof(kZeros) + kMaxArguments + sizeof(kZeros) + sizeof(RecordEnd) <= kMaxRecord);

}  // namespace

RingWriter& RingWriter::ofProcess() {
  if (!writer) {
    writer = new RingWriter;
    pthread_atfork(nullptr, nullptr, [] { writer->close(); });  // only the parent goes on with the file
    struct sigaction action = {};
    action.sa_sigaction = handleBusError;
    action.sa_flags = SA_SIGINFO;
    sigaction(SIGBUS, &action, &formerBusAction);
  }
  return *writer;
}

// When another program cuts off the mapped file, as log rotation does, the next write behind its new end is a bus
// error. Here empty memory takes the place of the file, so that the trace under way can finish. As file_ changes, the
// next trace goes to beginSlowly(), which makes a new file.
void RingWriter::handleBusError(int, siginfo_t* info, void*) {
  const auto offset = reinterpret_cast<uintptr_t>(info->si_addr) - reinterpret_cast<uintptr_t>(writer->header_);
  const int flags = MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED;
  if (writer->header_ && offset < writer->size_ &&
      mmap(writer->header_, writer->size_, PROT_READ | PROT_WRITE, flags, -1, 0) != MAP_FAILED) {
    writer->cutOff_ = 1;
    ++writer->file_;
    return;
  }
  sigaction(SIGBUS, &formerBusAction, nullptr);
  raise(SIGBUS);
}

void RingWriter::open(const std::string& path, const Ringlog::Sizes& sizes) {
  close();
  int64_t startTime = nanoseconds<std::chrono::system_clock>();
  uint64_t startTicks = ticks();
  startNanoseconds_ = nanoseconds<std::chrono::steady_clock>();

  size_ = sizeof(RingFileHeader) + kPointTable;
  for (uint64_t size : sizes) size_ += std::max<uint64_t>(size, 1) * 1024;
  char* file = map(path, size_);
  if (!file) return Lumo::report("can't make the trace file " + path + ": " + std::strerror(errno));

  path_ = path;
  sizes_ = sizes;
  cutOff_ = 0;
  ++file_;
  header_ = new (file) RingFileHeader{};
  header_->startTime = startTime;
  header_->startTicks = startTicks;
  char* begin = file + sizeof(RingFileHeader) + kPointTable;
  for (int level = 0; level < kLevels; ++level) {
    auto& ring = header_->rings[level];
    ring.size = std::max<uint64_t>(sizes[level], 1) * 1024;
    rings_[level] = {begin, ring.size - kMaxRecord, 0, &ring};
    begin += ring.size;
  }
  addPoint("?", "?: ", "", "");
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
  errno = posix_fallocate(file, 0, static_cast<off_t>(size));
  if (errno == 0) memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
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

inline char* RingWriter::begin(Point& point, const char* text, void (*addForm)(std::string&)) {
  const Ring& ring = rings_[point.level];
  const uint64_t end = ring.state->end;
  // The second test also holds when `end` is 0: the ring is new, or another program has emptied the file.
  if (point.file != file_ || end - 1 >= ring.lastPlace) [[unlikely]]
    return beginSlowly(point, text, addForm);
  return beginAt(ring.begin + end, point);
}

inline char* RingWriter::beginAt(char* place, const Point& point) {
  record_ = place;
  std::memcpy(record_, &kZeros, sizeof(kZeros));
  return record_ + (point.isHandler ? sizeof(kZeros) : 0);
}

char* RingWriter::beginSlowly(Point& point, const char* text, void (*addForm)(std::string&)) {
  // Without a bus error so far, the file may still have been cut off or overwritten: then its mark is gone.
  if (cutOff_ || std::memcmp(header_->mark, kRingFileMark, sizeof(kRingFileMark)) != 0) {
    const std::string path = path_;
    Lumo::report("the trace file " + path + " has been cut off, and begins anew");
    unlink(path.c_str());
    open(path, Ringlog::Sizes(sizes_));
    if (!header_) return nullptr;
  }
  if (point.file != file_) {
    std::string form;
    addForm(form);
    point.text = text;
    describe(point, form);
  }
  Ring& ring = rings_[point.level];
  if (ring.state->end > ring.lastPlace) {
    publish(ring.state->lapEnd, ring.state->end);
    publish(ring.state->end, 0);
    ++ring.lap;
  }
  return beginAt(ring.begin + ring.state->end, point);
}

inline void RingWriter::end(const Point& point, char* end, RecordPlace* place) {
  const Ring& ring = rings_[point.level];
  std::memcpy(end, &kZeros, sizeof(kZeros));
  const size_t content = static_cast<size_t>(end - record_ + 7) / 8 * 8;
  // Reading the clock takes longer than all the rest. So a message inside a handler gets the last reading and a tick
  // more.
  const uint64_t now = point.isHandler || Handler::depth == 0 ? ticks() : ++ticks_;
  const RecordEnd last{.ticks = now,
                       .point = point.number,
                       .depth = static_cast<uint16_t>(Handler::depth),
                       .size = static_cast<uint16_t>(content + sizeof(RecordEnd)),
                       .isHandler = point.isHandler};
  *reinterpret_cast<RecordEnd*>(record_ + content) = last;
  publish(ring.state->end, static_cast<uint64_t>(record_ - ring.begin) + content + sizeof(last));
  if (place) *place = {record_, ring.lap, last.ticks, file_};
  if (last.ticks >= nextCalibration_) [[unlikely]]
    calibrate();
}

inline void RingWriter::finish(const RecordPlace& record) {
  if (!header_ || record.file != file_) return;
  const Ring& ring = rings_[kHandlerLevel];
  bool isOfLapBefore = record.lap + 1 == ring.lap && record.begin >= ring.begin + ring.state->end;
  if (record.lap != ring.lap && !isOfLapBefore) return;
  uint64_t duration = ticks() - record.ticks;
  std::memcpy(record.begin, &duration, sizeof(duration));
}

// Gives the point its number in this file and adds its texts to the table.
void RingWriter::describe(Point& point, const std::string& form) {
  point.file = file_;
  point.number = addPoint(point.module.name(), point.beginning(!form.empty()), point.text, form) ? points_++ : 0;
}

bool RingWriter::addPoint(std::string_view module, std::string_view beginning, std::string_view text,
                          std::string_view form) {
  char* table = reinterpret_cast<char*>(header_ + 1);
  uint64_t end = header_->pointTableEnd;
  if (kPointTable - end < module.size() + beginning.size() + text.size() + form.size() + 4) return false;
  for (auto part : {module, beginning, text, form}) {
    std::memcpy(table + end, part.data(), part.size());  // a new file is all zeros, so the text has its end
    end += part.size() + 1;
  }
  publish(header_->pointTableEnd, end);
  return true;
}

inline uint64_t RingWriter::ticks() {
#if defined(__x86_64__)
  uint64_t now = __builtin_ia32_rdtsc();
#else
  uint64_t now = nanoseconds<std::chrono::steady_clock>();
#endif
  return ticks_ = std::max(ticks_ + 1, now);
}

// Measures the ticks against the clock, ever more seldom and more exactly.
void RingWriter::calibrate() {
  uint64_t elapsed = std::max<uint64_t>(ticks() - header_->startTicks, 1);
  header_->nanosecondsPerTick =
      static_cast<double>(nanoseconds<std::chrono::steady_clock>() - startNanoseconds_) / static_cast<double>(elapsed);
  nextCalibration_ = header_->startTicks + 2 * elapsed;
}

char* beginRecord(Point& point, const char* text, void (*addForm)(std::string&)) {
  return point.module.on(point.level, Module::kRing) ? writer->begin(point, text, addForm) : nullptr;
}

void endRecord(const Point& point, char* end, RecordPlace* place) { writer->end(point, end, place); }

void Handler::leave() {
  --depth;
  if (record_.file) writer->finish(record_);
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
