/*
 * Reads a ring file back into lines, checking sizes and positions against the bytes at hand.
 * read() copies the header, then collects the points, because isRecord() compares point numbers
 * with them, then the records of each ring, newest first. It sorts these across all levels before
 * line() turns them into text. Points and records are views into the caller's bytes, which must
 * stay until read() returns; the finished lines own their strings.
 */
#include "platform/trace/RingFile.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "platform/trace/Trace.h"

namespace Trace {
namespace {

class RingFileReader {
 public:
  explicit RingFileReader(std::string_view file) : file_(file) {}

  std::vector<Line> read() {
    if (file_.size() < sizeof(header_)) return {};
    std::memcpy(&header_, file_.data(), sizeof(header_));
    if (std::memcmp(header_.mark, kRingFileMark, sizeof(kRingFileMark)) != 0) return {};

    // The limit keeps a damaged pointTableEnd from drawing bytes of the rings into the table.
    readPoints(part(sizeof(header_), std::min(header_.pointTableEnd, kPointTable)));
    uint64_t begin = sizeof(header_) + kPointTable;
    for (int level = 0; level < kLevels; ++level) {
      auto& ring = header_.rings[level];
      readRing(level, ring, part(begin, ring.size));
      begin += ring.size;
    }
    // Sorts by ticks, because several lines may have the same nanosecond.
    std::sort(records_.begin(), records_.end(), [](auto& a, auto& b) { return a.end.ticks < b.end.ticks; });
    std::vector<Line> lines;
    for (const Record& record : records_) lines.push_back(line(record));
    return lines;
  }

 private:
  struct Point {
    std::string_view module, beginning, text, form;
  };
  struct Record {
    int level;
    RecordEnd end;
    std::string_view content;
  };

  std::string_view part(uint64_t begin, uint64_t size) const {
    return begin < file_.size() ? file_.substr(begin, size) : std::string_view();
  }

  void readPoints(std::string_view table) {
    table = table.substr(0, table.find_last_not_of('\0') + 1);  // a damaged header may give a larger size
    // The cut above may have taken the closing zeros of the last texts: next() then takes all that
    // is left, and gives empty texts once the table is used up.
    auto next = [&table] {
      std::string_view text = table.substr(0, table.find('\0'));
      table.remove_prefix(std::min(table.size(), text.size() + 1));
      return text;
    };
    while (!table.empty()) {
      auto module = next(), beginning = next(), text = next(), form = next();
      points_.push_back({module, beginning, text, form});
    }
  }

  void readRing(int level, const RingFileHeader::Ring& ring, std::string_view bytes) {
    readBack(level, bytes, 0, ring.end);
    // Then what is left of the lap before. A record that was being written at ring.end may have damaged the next
    // kMaxRecord bytes.
    readBack(level, bytes, ring.end + kMaxRecord, ring.lapEnd);
  }

  // Reads the records between begin and end from the last to the first, and skips bytes that are no record.
  void readBack(int level, std::string_view bytes, uint64_t begin, uint64_t end) {
    // Records end at multiples of 8, so an end of 1003 becomes 1000. If begin lies beyond end, the
    // loop's first test stops it before the unsigned subtraction could wrap.
    end = std::min<uint64_t>(end, bytes.size()) / 8 * 8;
    while (end > begin && end - begin >= sizeof(RecordEnd)) {
      RecordEnd record;
      std::memcpy(&record, bytes.data() + end - sizeof(record), sizeof(record));
      if (!isRecord(record, end - begin)) {
        end -= 8;
        continue;
      }
      end -= record.size;
      records_.push_back({level, record, bytes.substr(end, record.size - sizeof(record))});
    }
  }

  bool isRecord(const RecordEnd& record, uint64_t room) const {
    // A handler's record needs at least 24 bytes: 16 for the RecordEnd and 8 for the duration that
    // line() copies. The lower limit also makes readBack() move on with each record, and the test
    // of the ticks keeps the subtraction in line() from wrapping.
    return record.size >= sizeof(record) + (record.isHandler ? sizeof(uint64_t) : 0) && record.size <= room &&
           record.size <= kMaxRecord && record.size % 8 == 0 && record.point < points_.size() &&
           record.ticks >= header_.startTicks;
  }

  Line line(const Record& entry) const {
    auto [level, record, content] = entry;
    auto& point = points_[record.point];
    uint64_t duration = 0;
    if (record.isHandler) {
      std::memcpy(&duration, content.data(), sizeof(duration));
      content.remove_prefix(sizeof(duration));
    }
    std::string message = '[' + std::to_string(record.depth) + "] ";
    message += point.beginning;
    message += withValues(point.text, readArguments(point.form, content));
    if (record.isHandler) {
      char text[64];
      // At 0.5 ns per tick, a duration of 3000 ticks shows as "(1.500 us)".
      std::snprintf(text, sizeof(text), " (%.3f us)", nanoseconds(duration) / 1000.0);
      message += duration ? text : " (not finished)";
    }
    uint64_t time = static_cast<uint64_t>(header_.startTime) + nanoseconds(record.ticks - header_.startTicks);
    return {static_cast<int64_t>(time), std::string(point.module), level, std::move(message)};
  }

  int64_t nanoseconds(uint64_t ticks) const {
    double result = static_cast<double>(ticks) * header_.nanosecondsPerTick;
    // A damaged factor may give a negative number, NaN or one too large for int64_t, and
    // converting those is undefined. They become 0; NaN does too, as it fails the comparisons.
    return result >= 0 && result < 1e18 ? static_cast<int64_t>(result) : 0;
  }

  std::string_view file_;
  RingFileHeader header_;
  std::vector<Point> points_;
  std::vector<Record> records_;
};

}  // namespace

std::vector<Line> readRingFile(std::string_view file) { return RingFileReader(file).read(); }

}  // namespace Trace
