/*
 * Stores trace arguments as raw bytes and later turns them into text. Arguments appends values at
 * at_ within room_; a separate form gives the kind and size of each, such as "i4;".
 * readArguments() walks form and bytes in step, so the two must agree in order and size. Some
 * types are printed by a function that knowBytes() must have registered under their name before
 * the reading. A value that cannot be read becomes "...".
 */
#include "platform/trace/Arguments.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <sstream>
#include <utility>

namespace Trace {
namespace {

// A stream that prints into the caller's memory.
class MemoryStream : private std::streambuf, public std::ostream {
 public:
  MemoryStream() : std::ostream(static_cast<std::streambuf*>(this)) {}

  // Prints as a new stream would, and returns the end of what has been printed.
  template <class Print>
  char* print(char* from, char* to, Print print) {
    // The put area cannot grow: what does not fit before `to` is cut, and the stream goes bad.
    // Without clear() it would then print nothing for the next object.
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

struct KnownType {
  size_t size;
  Printer print;
};
std::map<std::string, KnownType, std::less<>>& knownTypes() {
  static std::map<std::string, KnownType, std::less<>> types;
  return types;
}

// Reads the bytes that Arguments has written, by their form.
class ArgumentReader {
 public:
  ArgumentReader(std::string_view form, std::string_view bytes, int depth = 0)
      : form_(form), bytes_(bytes), depth_(depth) {}

  bool atEnd() const { return form_.empty(); }
  // The text of the next value: one with fields as "(1 2 3)", an array as "[1 2 3]".
  std::string next() {
    const std::string_view item = nextItem();
    if (item != "(" && item != "[") return simple(item).value_or("...");
    const std::string_view inner = innerForm();
    const auto count = item == "[" ? take(sizeof(Arguments::Length)) : std::nullopt;
    std::string text;
    for (size_t left = count ? as<Arguments::Length>(*count) : 1; left && depth_ < kDeepest; --left) {
      ArgumentReader reader(inner, bytes_, depth_ + 1);
      while (!reader.atEnd()) text += (text.empty() ? "" : " ") + reader.next();
      // Ends the loop after a pass that used no bytes, whatever the count says. With count 1000,
      // form "i4;" and 6 bytes left, the passes use 4, 2 and 0 bytes: "[5 ... ...]" if the first
      // number is 5.
      if (std::exchange(bytes_, reader.bytes_).size() == reader.bytes_.size()) break;
    }
    return item == "[" ? '[' + text + ']' : '(' + text + ')';
  }

 private:
  static constexpr int kDeepest = 16;

  std::string_view nextItem() {
    const std::string_view item = form_.substr(0, form_.find(';'));
    form_.remove_prefix(std::min(form_.size(), item.size() + 1));
    return item;
  }

  // What stands between the bracket just read and the one that closes it.
  std::string_view innerForm() {
    const std::string_view from = form_;
    size_t size = 0;
    // `size` is taken before each item, so it ends up at the closing bracket: from "i4;[;u1;];);"
    // come the first 10 characters, and form_ is left behind the bracket.
    for (int open = 1; open > 0 && !atEnd();) {
      size = from.size() - form_.size();
      const std::string_view item = nextItem();
      open += (item == "(" || item == "[") - (item == ")" || item == "]");
    }
    return from.substr(0, size);
  }

  std::optional<std::string> simple(std::string_view item) {
    if (item == "t") {
      const auto length = take(sizeof(Arguments::Length));
      const auto text = length ? take(as<Arguments::Length>(*length)) : std::nullopt;
      return text ? std::optional(std::string(*text)) : std::nullopt;
    }
    if (item.size() < 2) return std::nullopt;
    size_t size = 0;
    const char* const end = item.data() + item.size();
    // Parsing also sets `size`, so this precedes take(). "b8Name" gives size 8 and the rest
    // "Name"; without digits size stays 0 and the item is refused.
    const std::string more(std::from_chars(item.data() + 1, end, size).ptr, end);
    const auto bytes = take(size);
    if (!bytes || size == 0) return std::nullopt;
    return item[0] == 'b' ? known(more, *bytes) : number(item[0], more, *bytes);
  }

  static std::optional<std::string> number(char kind, const std::string& enumerators, std::string_view bytes) {
    if (bytes.size() > sizeof(uint64_t)) return std::nullopt;
    const auto bits = as<uint64_t>(bytes);
    const size_t unused = 64 - 8 * bytes.size();
    std::ostringstream out;
    switch (kind) {
      case 'u':
        return std::to_string(bits);
      case 'i':
        // Moves the sign bit to the top and back: the byte 0xfe is shifted by 56 and comes out as
        // -2. The shift stays below 64, as simple() refuses size 0.
        return std::to_string(static_cast<int64_t>(bits << unused) >> unused);
      case 'e':
        return Kiv::enumToText(enumerators.c_str(), bits);
      case 'r':
        printReal(out, bytes.size() == sizeof(float) ? as<float>(bytes) : as<double>(bytes));
        return out.str();
      case 'p':
        printPointer(out, bits);
        return out.str();
      default:
        return std::nullopt;
    }
  }

  static std::optional<std::string> known(const std::string& name, std::string_view bytes) {
    const auto type = knownTypes().find(name);
    if (type == knownTypes().end() || type->second.size != bytes.size()) return std::nullopt;
    // The bytes may lie at any address, so the printer gets an aligned copy.
    std::vector<std::max_align_t> object(bytes.size() / sizeof(std::max_align_t) + 1);
    std::memcpy(object.data(), bytes.data(), bytes.size());
    std::ostringstream out;
    type->second.print(out, object.data());
    return out.str();
  }

  template <class N>
  static N as(std::string_view bytes) {
    N number{};
    std::memcpy(&number, bytes.data(), std::min(bytes.size(), sizeof number));
    return number;
  }

  std::optional<std::string_view> take(size_t size) {
    // A value cut short uses up the rest, so later ones fail too instead of being read from the
    // wrong place.
    const std::string_view taken = bytes_.substr(0, size);
    bytes_.remove_prefix(taken.size());
    return taken.size() == size ? std::optional(taken) : std::nullopt;
  }

  std::string_view form_, bytes_;
  const int depth_;
};

}  // namespace

void printReal(std::ostream& out, double number) {
  char digits[32];
  out << std::string_view(digits, std::to_chars(digits, std::end(digits), number, std::chars_format::general, 6).ptr);
}

void printPointer(std::ostream& out, uint64_t address) { out << "0x" << std::hex << address << std::dec; }

bool knowBytes(const char* name, size_t size, Printer print) {
  // The first printer of a name stays; a second registration changes nothing and returns false.
  return knownTypes().try_emplace(name, KnownType{size, print}).second;
}

void Arguments::addForm(std::string& form, char kind, size_t size, const char* more) {
  // `more` must not begin with a digit, which the reader would take for part of the size.
  form += kind + std::to_string(size) + more + ';';
}

void Arguments::addText(std::string_view text) {
  const auto length = static_cast<Length>(std::min(text.size(), room_));
  // This is the length after the cut, so the reader finds the next value where it expects it.
  add(length);
  std::memcpy(at_, text.data(), length);
  at_ += length;
  room_ -= length;
}

void Arguments::addPrinted(const void* object, Printer print) {
  static auto& stream = *new MemoryStream;  // never destroyed: destructors of static objects may trace
  // The length is known only after printing, so the text goes behind a gap that add() then fills.
  // The result is laid out as by addText().
  char* const begin = at_ + sizeof(Length);
  const char* const end = stream.print(begin, begin + room_, [&](std::ostream& out) { print(out, object); });
  const auto length = static_cast<Length>(end - begin);
  add(length);
  at_ += length;
  room_ -= length;
}

std::vector<std::string> readArguments(std::string_view form, std::string_view bytes) {
  std::vector<std::string> values;
  // The form ends the loop, not the bytes: missing bytes still give a text for each value.
  for (ArgumentReader reader(form, bytes); !reader.atEnd();) values.push_back(reader.next());
  return values;
}

}  // namespace Trace
