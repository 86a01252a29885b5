#include "platform/trace/Trace.h"

#include <unistd.h>

#include <chrono>
#include <utility>

#include "platform/trace/Line.h"
#include "platform/trace/Modules.h"
#include "platform/trace/RingWriter.h"
#include "platform/trace/TextCapture.h"

namespace Trace {
namespace {

int depth = 0;                    // of the handlers that run
std::string* captured = nullptr;  // takes the text lines in place of standard error

void writeLine(const Point& point, const Value* values, size_t count) {
  static char memory[16 * 1024];  // longer lines are cut
  Arguments arguments(memory, std::end(memory), Arguments::Values::asText);
  for (size_t i = 0; i < count; ++i) values[i].addTo(arguments, values[i].object);

  std::string message = point.isHandler ? '[' + std::to_string(depth) + "] " : "";
  message += point.beginning(count);
  appendMessage(message, point.text, arguments.bytes());
  if (captured) return void(*captured += message + '\n');
  int64_t now = std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
  std::string line = Line{now, point.module.name(), point.level, std::move(message)}.text() + '\n';
  [[maybe_unused]] auto written = ::write(STDERR_FILENO, line.data(), line.size());  // nobody to tell when it fails
}

RecordPlace writeRecord(Point& point, const char* text, const Value* values, size_t count) {
  point.text = text;
  if (Modules::open(point.module, point.level, Modules::kText)) writeLine(point, values, count);
  if (!Modules::open(point.module, point.level, Modules::kRing)) return {};
  return RingWriter::ofProcess().write(point, depth, values, count);
}

}  // namespace

std::string Point::beginning(size_t values) const {
  if (!isHandler) return std::string(functionName(function, 1)) + ": ";
  std::string name =
      module.handlerName() == HandlerName::signature ? function : std::string(functionName(function, 2)) + "()";
  return *text || values ? name + ' ' : name;
}

void write(Point& point, const char* text, const Value* values, size_t count) {
  writeRecord(point, text, values, count);
}

void Handler::enter(Point& point, const char* text, const Value* values, size_t count) {
  ++depth;
  record_ = writeRecord(point, text, values, count);
}

void Handler::leave() {
  --depth;
  RingWriter::ofProcess().finish(record_);
}

TextCapture::TextCapture(std::string_view levels) : rulesBefore_(Modules::all().textRules()), outputBefore_(captured) {
  captured = &messages_;
  textLevelsAre(levels);
}

TextCapture::~TextCapture() {
  captured = outputBefore_;
  Modules::all().textRulesAre(std::move(rulesBefore_));
}

std::string TextCapture::take() { return std::exchange(messages_, {}); }

}  // namespace Trace
