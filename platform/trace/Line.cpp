/*
 * Turns the pieces of a message into one readable line. withValues() puts printed values into the
 * message text, functionName() cuts a name out of a function signature, and Line::text() joins
 * time, module, level and message. It passes the result through harmless(), so that a line break
 * inside a value cannot split the line.
 */
#include "platform/trace/Line.h"

#include <cstdio>
#include <ctime>

namespace Trace {

std::string Line::text() const {
  constexpr int64_t kSecond = 1'000'000'000;
  time_t seconds = time / kSecond;
  tm local{};
  localtime_r(&seconds, &local);
  char stamp[64];
  size_t length = std::strftime(stamp, sizeof(stamp), "%F %T", &local);
  std::snprintf(stamp + length, sizeof(stamp) - length, ".%06d ", static_cast<int>(time % kSecond / 1000));
  return harmless(stamp + module + ' ' + std::to_string(level) + ' ' + message);
}

std::string withValues(std::string_view text, const std::vector<std::string>& values) {
  std::string out;
  auto value = values.begin();
  for (size_t place; (place = text.find("{}")) != text.npos; text.remove_prefix(place + 2))
    out.append(text.substr(0, place)).append(value == values.end() ? "..." : *value++);
  out += text;
  for (bool first = text.empty(); value != values.end(); first = false) out.append(first ? "" : " ").append(*value++);
  return out;
}

std::string harmless(std::string text) {
  for (char& c : text)
    if (c < ' ' || c > '~') c = ' ';
  return text;
}

std::string_view functionName(std::string_view signature, int parts) {
  for (auto tail : {" [", "::<lambda", "::(anonymous class)"}) signature = signature.substr(0, signature.find(tail));
  int depth = 0;
  size_t end = signature.rfind(')') + 1;  // where the parameter list ends
  while (end > 0) {
    char c = signature[--end];
    depth += (c == ')') - (c == '(');
    if (depth == 0) break;
  }
  size_t begin = end;
  // Blanks and colons count only at depth 0, so those inside template arguments are passed over.
  // For "void A::f(int)" one part stops behind the "::" and gives "f", two parts stop at the blank
  // and give "A::f".
  for (; begin > 0; --begin) {
    char c = signature[begin - 1];
    depth += (c == ')' || c == '>') - (c == '(' || c == '<');
    if (depth != 0) continue;
    if (c == ' ' || c == '*' || c == '&') break;
    if (c == ':' && signature[begin] != ':' && --parts == 0) break;
  }
  return signature.substr(begin, end - begin);
}

}  // namespace Trace
