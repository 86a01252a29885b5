/*
 * Reads the text form strictly from front to back: what has been taken off is gone, and a part
 * that doesn't fit throws RangeError. The writing functions produce what the readers accept.
 * CharRange only views its text, which must outlive it.
 */
#include "platform/kiv/value/Text.h"

#include <charconv>

#include "platform/kiv/value/Number.h"

namespace Kiv {

bool CharRange::skip(std::string_view literal) {
  if (!rest_.starts_with(literal)) return false;
  rest_.remove_prefix(literal.size());
  return true;
}

void CharRange::needString(std::string_view literal) {
  if (!skip(literal)) throw RangeError("no \"" + std::string(literal) + "\" before \"" + std::string(rest_) + "\"");
}

void CharRange::checkAllDataConsumed() const {
  if (!rest_.empty()) throw RangeError("left over: \"" + std::string(rest_) + "\"");
}

std::string_view CharRange::needWord() {
  // The delimiter stays for the caller to check. At the end of the text the word may be empty,
  // which no number matches.
  std::string_view word = rest_.substr(0, rest_.find_first_of(",]}"));
  rest_.remove_prefix(word.size());
  return word;
}

uint64_t CharRange::needNumber(uint64_t max) {
  std::string_view word = needWord();
  uint64_t value = 0;
  if (!textToNumber(word, value) || value > max) throw RangeError("\"" + std::string(word) + "\" is no such number");
  return value;
}

double CharRange::needDouble() {
  std::string_view word = needWord();
  double value = 0;
  if (!textToNumber(word, value)) throw RangeError("\"" + std::string(word) + "\" is no number");
  return value;
}

uint64_t CharRange::needEnumerator(const char* enumerators, uint64_t max) {
  std::string_view word = needWord();
  uint64_t value = 0;
  if (!textToEnum(enumerators, word, value) || value > max)
    throw RangeError("\"" + std::string(word) + "\" is no such value");
  return value;
}

std::string CharRange::needQuoted() {
  needString("'");
  std::string text;
  while (!skip("'")) {
    skip("\\");
    if (rest_.empty()) throw RangeError("a text without its closing quote");
    text += rest_.front();
    rest_.remove_prefix(1);
  }
  return text;
}

void appendQuoted(std::string& out, std::string_view text) {
  out += '\'';
  for (char c : text) {
    if (c == '\'' || c == '\\') out += '\\';
    out += c;
  }
  out += '\'';
}

void appendDouble(std::string& out, double value) {
  char text[32];
  // Writes the shortest digits that read back as the same double, at most 24 characters, so the
  // buffer suffices.
  out.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}

std::string_view nextName(std::string_view& names) {
  std::string_view name = names.substr(0, names.find(','));
  // Skips the comma and the one space after it; the last name leaves the list empty.
  names.remove_prefix(name.size() < names.size() ? name.size() + 2 : name.size());
  return name;
}

}  // namespace Kiv
