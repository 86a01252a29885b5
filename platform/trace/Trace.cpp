#include "platform/trace/Trace.h"

#include <unistd.h>

#include <chrono>
#include <sstream>
#include <utility>

#include "platform/trace/Line.h"
#include "platform/trace/Modules.h"
#include "platform/trace/TextCapture.h"

namespace Trace {
namespace {

std::string* captured = nullptr;  // takes the text lines in place of standard error

}  // namespace

int Handler::depth = 0;

void writeLine(Point& point, const char* text, std::initializer_list<Value> values) {
  point.text = text;
  std::vector<std::string> texts;
  for (const Value& value : values) {
    std::ostringstream out;
    value.print(out, value.object);
    texts.push_back(out.str());
  }
  std::string message = point.isHandler ? '[' + std::to_string(Handler::depth) + "] " : "";
  message += point.beginning(!texts.empty()) + withValues(text, texts);
  if (captured) return void(*captured += harmless(message) + '\n');
  int64_t now = std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
  std::string line = Line{now, point.module.name(), point.level, std::move(message)}.text() + '\n';
  [[maybe_unused]] auto written = ::write(STDERR_FILENO, line.data(), line.size());  // a failure can't be told anywhere
}

std::string Point::beginning(bool values) const {
  if (!isHandler) return std::string(functionName(function, 1)) + ": ";
  std::string name =
      module.handlerName() == HandlerName::signature ? function : std::string(functionName(function, 2)) + "()";
  return *text || values ? name + ' ' : name;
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
