#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iosfwd>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>
#include <vector>

#include "platform/kiv/value/Text.h"

// The values of a message as the ring file keeps them. A million labels write a hundred million values, so these are
// copied as bytes wherever that can be done. How to read them, their form, is the same for all messages of one place in
// the code, and is kept once:
//
//   i4; u2; r8; p8;    a signed, unsigned or real number or a pointer of so many bytes
//   e1none, ipv4;      an enumeration, with the list of its names
//   b20NAME;           the bytes of a type that the reader knows by this name
//   (; ... );          the fields of a value
//   [; ... ];          an array: two bytes for the number of its elements, then so many of this form
//   t;                 anything else: as text, behind two bytes for its length
//
// A type without pointers has its bytes kept by saying `static constexpr bool kTracedAsBytes = true;`, and in its
// source TRACE_BYTES_OF(Type). It must be able to print itself whatever its bytes are. A type that lists no fields may
// return its text from a method traceText(), which is faster than to print it to a stream.
#define TRACE_BYTES_OF(TYPE) [[maybe_unused]] static const bool traceBytesKnown = ::Trace::knowBytesOf<TYPE>();

namespace Trace {

using Printer = void (*)(std::ostream&, const void* object);

void printReal(std::ostream& out, double number);
void printPointer(std::ostream& out, uint64_t address);

// Prints a value for a line of text.
template <class T>
void print(std::ostream& out, const void* object) {
  const T& value = *static_cast<const T*>(object);
  if constexpr (std::is_same_v<T, char>)
    Kiv::write(out, std::string_view(&value, 1));
  else if constexpr (std::is_integral_v<T>)
    Kiv::write(out, std::to_string(value));
  else if constexpr (std::is_convertible_v<const T&, const char*>)
    Kiv::write(out, [](const char* text) { return text ? text : "null"; }(value));
  else if constexpr (std::is_convertible_v<const T&, std::string_view>)
    Kiv::write(out, value);
  else if constexpr (std::is_floating_point_v<T>)
    printReal(out, value);
  else if constexpr (std::is_pointer_v<T>)
    printPointer(out, reinterpret_cast<uint64_t>(value));
  else if constexpr (Kiv::HasFields<T>)
    Kiv::Printer<std::ostream>::print(out, value);
  else if constexpr (requires { out << value; })
    out << value;
  else if constexpr (std::is_enum_v<T>)
    Kiv::write(out, std::to_string(static_cast<std::underlying_type_t<T>>(value)));
  else
    Kiv::write(out, Kiv::valueToStrep(value));
}

bool knowBytes(const char* name, size_t size, Printer print);
template <class T>
bool knowBytesOf() {
  return knowBytes(typeid(T).name(), sizeof(T), print<T>);
}

// Writes values into memory that has room for their fixed sizes, and `room` bytes more. Texts and arrays are
// cut to fit.
class Arguments {
 public:
  Arguments(char* begin, size_t room) : at_(begin), room_(room) {}
  char* end() const { return at_; }

  template <class T>
  static constexpr size_t fixedSize() {
    if constexpr (kCopied<T>)
      return sizeof(T);
    else if constexpr (Kiv::HasFields<T>)
      return FieldsOf<T>::size();
    else
      return sizeof(Length);
  }

  template <class T>
  static void addForm(std::string& form) {
    if constexpr (kAsBytes<T>)
      addForm(form, 'b', sizeof(T), typeid(T).name());
    else if constexpr (Kiv::Enumeration<T>)
      addForm(form, 'e', sizeof(T), kivEnumerators(T()));
    else if constexpr (kCopied<T>)
      addForm(form,
              std::is_pointer_v<T>          ? 'p'
              : std::is_floating_point_v<T> ? 'r'
              : std::is_signed_v<T>         ? 'i'
                                            : 'u',
              sizeof(T), "");
    else if constexpr (Kiv::HasFields<T>)
      FieldsOf<T>::addForm(form);
    else if constexpr (kIsArray<T>)
      form += "[;", addForm<ElementOf<T>>(form), form += "];";
    else
      form += "t;";
  }

  template <class T>
  void add(const T& value) {
    if constexpr (kCopied<T>) {
      std::memcpy(at_, &value, sizeof(T));
      at_ += sizeof(T);
    } else if constexpr (Kiv::HasFields<T>) {
      value.withFields([this](const auto&... field) { (this->add(field), ...); });
    } else if constexpr (requires { value.traceText(); }) {
      addText(value.traceText());
    } else if constexpr (kIsArray<T>) {
      addArray(value);
    } else {
      addPrinted(&value, print<T>);
    }
  }

  using Length = uint16_t;

 private:
  template <class T>
  static constexpr bool kAsBytes = requires {
    requires T::kTracedAsBytes;
  };
  template <class T>
  static constexpr bool kCopied = kAsBytes<T> || (std::is_scalar_v<T> && !std::is_same_v<T, char> &&
                                                  !std::is_convertible_v<T, const char*>);

  template <class T>
  using ElementOf = std::remove_cvref_t<decltype(*std::declval<const T&>().begin())>;
  template <class T>
  static constexpr bool kIsArray = requires {
    requires Kiv::Array<T> && Kiv::HasFields<ElementOf<T>>;
  };

  template <class T>
  void addArray(const T& array) {
    constexpr size_t kEach = fixedSize<ElementOf<T>>();
    const auto count = static_cast<Length>(std::min<size_t>(array.size(), room_ / kEach));
    room_ -= count * kEach;
    add(count);
    for (Length i = 0; i < count; ++i) add(array[i]);
  }

  template <class... Field>
  struct Fields {
    static constexpr size_t size() { return (fixedSize<Field>() + ...); }
    static void addForm(std::string& form) {
      if (sizeof...(Field) > 1) form += "(;";
      (Arguments::addForm<Field>(form), ...);
      if (sizeof...(Field) > 1) form += ");";
    }
  };
  struct ListFields {
    template <class... Field>
    Fields<Field...> operator()(const Field&...) const {
      return {};
    }
  };
  template <class T>
  using FieldsOf = decltype(std::declval<const T&>().withFields(ListFields()));

  static void addForm(std::string& form, char kind, size_t size, const char* more);
  void addText(std::string_view text);
  void addPrinted(const void* object, Printer print);

  char* at_;
  size_t room_;
};

// The text of each value. Any bytes may be given as form and values: what is unreadable shows as "...".
std::vector<std::string> readArguments(std::string_view form, std::string_view bytes);

}  // namespace Trace
