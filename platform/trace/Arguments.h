#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/kiv/value/Text.h"

namespace Trace {

// The values of one message in a short binary form, each behind a byte that tells its type, so that whoever reads them
// needs to know nothing else. What does not fit into the memory is left out.
class Arguments {
 public:
  // How a value with a list of fields is kept: field by field (fast and short), or as its operator<< prints it.
  enum class Values { asFields, asText };

  Arguments(char* begin, char* end, Values values) : begin_(begin), at_(begin), end_(end), values_(values) {}

  template <class T>
  void add(const T& value) {
    if constexpr (std::is_same_v<T, char>) {
      addText(std::string_view(&value, 1));
    } else if constexpr (std::is_integral_v<T>) {
      addNumber(std::is_signed_v<T> ? kSigned : kUnsigned, value);
    } else if constexpr (std::is_floating_point_v<T>) {
      addNumber(kReal, static_cast<double>(value));
    } else if constexpr (std::is_convertible_v<const T&, const char*>) {
      const char* text = value;
      addText(text ? text : "null");
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
      addText(value);
    } else if constexpr (std::is_pointer_v<T>) {
      addNumber(kPointer, reinterpret_cast<uint64_t>(value));
    } else if constexpr (Kiv::HasFields<T>) {
      if (values_ == Values::asText) return addPrinted(value);
      value.withFields([this](const auto&... field) { addFields(field...); });
    } else if constexpr (std::is_enum_v<T> && requires { stringValue(value); }) {
      addText(stringValue(value));
    } else if constexpr (requires(std::ostream & out) { out << value; }) {
      addPrinted(value);
    } else if constexpr (std::is_enum_v<T>) {
      add(static_cast<std::underlying_type_t<T>>(value));
    } else {
      addText(Kiv::valueToStrep(value));
    }
  }

  std::string_view bytes() const { return {begin_, static_cast<size_t>(at_ - begin_)}; }

 private:
  friend class ArgumentReader;

  // The type's byte is one of these; for a number its size is added. A zero ends the arguments.
  enum Type : uint8_t { kEnd, kText, kOpen, kClose, kSigned = 0x10, kUnsigned = 0x20, kReal = 0x30, kPointer = 0x40 };
  using Printer = void (*)(std::ostream&, const void*);

  template <class N>
  void addNumber(Type type, N number) {
    if (static_cast<size_t>(end_ - at_) < 1 + sizeof(N)) return full();
    *at_ = static_cast<char>(type + sizeof(N));
    std::memcpy(at_ + 1, &number, sizeof(N));
    at_ += 1 + sizeof(N);
  }
  template <class... Field>
  void addFields(const Field&... field) {
    if constexpr (sizeof...(Field) == 1) return (add(field), ...);
    addMark(kOpen);
    (add(field), ...);
    addMark(kClose);
  }
  template <class T>
  void addPrinted(const T& value) {
    addPrinted(&value, [](std::ostream& out, const void* object) { out << *static_cast<const T*>(object); });
  }
  void addMark(Type type) {
    if (at_ == end_) return full();
    *at_++ = static_cast<char>(type);
  }
  void addText(std::string_view text);
  void addPrinted(const void* object, Printer print);
  void full() { end_ = at_; }  // so that no later value takes the place of one that is missing

  char* begin_;
  char* at_;
  char* end_;
  Values values_;
};

// Appends the text with the arguments in the places of its "{}"; further ones follow it, separated by blanks. Any bytes
// may be given as arguments: what is missing or unreadable shows as "...".
void appendMessage(std::string& out, std::string_view text, std::string_view arguments);

}  // namespace Trace
