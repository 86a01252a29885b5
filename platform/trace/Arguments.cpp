#include "platform/trace/Arguments.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <ostream>
#include <streambuf>

namespace Trace {
namespace {

// Prints into memory that somebody else owns.
class MemoryStream : private std::streambuf, public std::ostream {
 public:
  MemoryStream() : std::ostream(static_cast<std::streambuf*>(this)) {}

  // Prints as a new stream would, and returns the end of what has been printed.
  template <class Print>
  char* print(char* from, char* to, Print print) {
    setp(from, to);
    clear();
    flags(std::ios::dec | std::ios::skipws);
    precision(6);
    fill(' ');
    width(0);
    print(static_cast<std::ostream&>(*this));
    return pptr();
  }
};

using Length = uint16_t;

template <class N>
void appendNumber(std::string& out, N number, int base = 10) {
  char digits[32];
  out.append(digits, std::to_chars(digits, std::end(digits), number, base).ptr);
}
void appendReal(std::string& out, double number) {
  char digits[32];
  out.append(digits, std::to_chars(digits, std::end(digits), number, std::chars_format::general, 6).ptr);
}

}  // namespace

void Arguments::addText(std::string_view text) {
  if (static_cast<size_t>(end_ - at_) < 1 + sizeof(Length)) return full();
  size_t room = end_ - at_ - 1 - sizeof(Length);
  auto length = static_cast<Length>(std::min({text.size(), room, size_t{UINT16_MAX}}));
  *at_ = kText;
  std::memcpy(at_ + 1, &length, sizeof(length));
  std::memcpy(at_ + 1 + sizeof(length), text.data(), length);
  at_ += 1 + sizeof(length) + length;
}

void Arguments::addPrinted(const void* object, Printer print) {
  if (static_cast<size_t>(end_ - at_) < 1 + sizeof(Length)) return full();
  static auto& stream = *new MemoryStream;  // never ends, for those who trace while the process does
  char* begin = at_ + 1 + sizeof(Length);
  char* end = stream.print(begin, std::min(end_, begin + UINT16_MAX), [&](std::ostream& out) { print(out, object); });
  auto length = static_cast<Length>(end - begin);
  *at_ = kText;
  std::memcpy(at_ + 1, &length, sizeof(length));
  at_ = end;
}

// Takes the arguments apart again.
class ArgumentReader {
 public:
  explicit ArgumentReader(std::string_view bytes) : rest_(bytes) {}

  bool atEnd() const { return rest_.empty() || rest_[0] == Arguments::kEnd; }

  // Appends the next value, one with fields as "(1 2 3)". What is missing becomes "...".
  void appendNext(std::string& out) {
    int open = 0;
    bool first = true;
    do {
      if (atEnd()) return void(out += "...");
      uint8_t type = 0;
      take(type, sizeof(type));
      if (type == Arguments::kClose) {
        out += ')';
        --open;
        continue;
      }
      if (!first) out += ' ';
      first = type == Arguments::kOpen;
      if (first) {
        out += '(';
        ++open;
      } else {
        appendSimple(out, type);
      }
    } while (open > 0);
  }

 private:
  void appendSimple(std::string& out, uint8_t type) {
    if (type == Arguments::kText) return appendText(out);
    size_t size = type & 0x0f;
    uint64_t bits = 0;
    if (size == 0 || size > sizeof(bits) || !take(bits, size)) return lost(out);
    switch (type & 0xf0) {
      case Arguments::kUnsigned:
        return appendNumber(out, bits);
      case Arguments::kSigned: {
        auto unused = 64 - 8 * size;
        return appendNumber(out, static_cast<int64_t>(bits << unused) >> unused);
      }
      case Arguments::kReal:
        return appendReal(out, std::bit_cast<double>(bits));
      case Arguments::kPointer:
        out += "0x";
        return appendNumber(out, bits, 16);
      default:
        return lost(out);
    }
  }

  // A message is one line, whatever its texts hold.
  void appendText(std::string& out) {
    Length length = 0;
    if (!take(length, sizeof(length)) || length > rest_.size()) return lost(out);
    for (char c : rest_.substr(0, length)) out += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
    rest_.remove_prefix(length);
  }

  void lost(std::string& out) {
    out += "...";
    rest_ = {};
  }

  template <class N>
  bool take(N& number, size_t size) {
    if (rest_.size() < size) return false;
    std::memcpy(&number, rest_.data(), size);
    rest_.remove_prefix(size);
    return true;
  }

  std::string_view rest_;
};

void appendMessage(std::string& out, std::string_view text, std::string_view arguments) {
  ArgumentReader values(arguments);
  for (size_t place; (place = text.find("{}")) != text.npos; text.remove_prefix(place + 2)) {
    out += text.substr(0, place);
    values.appendNext(out);
  }
  out += text;
  for (bool first = text.empty(); !values.atEnd(); first = false) {
    if (!first) out += ' ';
    values.appendNext(out);
  }
}

}  // namespace Trace
