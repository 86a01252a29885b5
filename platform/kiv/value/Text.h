#pragma once
#include <concepts>
#include <cstdint>
#include <iosfwd>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "platform/kiv/value/Enum.h"
#include "platform/kiv/value/Errors.h"
#include "platform/kiv/value/Fields.h"

// The text form of values, and back. valueToStrep(via) gives
//
//   Value('Mpls::FibVia', ** {'nextHop': '10.0.1.2', 'intf': 'Ethernet1', 'weight': 1, 'flag': 0})
//
// and strepToValue<Mpls::FibVia>(text) reads exactly that; anything else, left-over text included, is a RangeError.
// `out << via` writes the same text, or a shorter one when the type has `void print(std::ostream&) const`.
//
// Within it numbers and enumerators stand bare, arrays as [1, 2], an absent optional as None, and everything that has a
// stringValue() and a constructor from text as a quoted string.
namespace Kiv {

// An error inside a field; its text begins with the field's name.
class AttributeError : public RangeError {
 public:
  AttributeError(std::string_view attribute, const RangeError& cause)
      : RangeError(std::string(attribute) + ": " + cause.what()) {}
};

// What is left of a text that is being read. Every `need...` takes its part off the front or throws a RangeError.
class CharRange {
 public:
  explicit CharRange(std::string_view text) : rest_(text) {}

  void needString(std::string_view literal);
  uint64_t needNumber(uint64_t max);
  double needDouble();
  uint64_t needEnumerator(const char* enumerators, uint64_t max);
  std::string needQuoted();
  void checkAllDataConsumed() const;
  // Takes the literal off the front if it is there.
  bool skip(std::string_view literal);

 private:
  std::string_view needWord();

  std::string_view rest_;
};

void appendQuoted(std::string& out, std::string_view text);
void appendDouble(std::string& out, double value);
// Takes the first name off a list such as "nextHop, intf, weight".
std::string_view nextName(std::string_view& names);

template <class T>
concept Enumeration = std::is_enum_v<T> && requires(T value) {
  kivEnumerators(value);
};
template <class T>
concept Named = requires(const T& value) {
  T(value.stringValue());
};
template <class T>
concept Optional = requires(const T& value) {
  value.has_value();
};
template <class T>
concept Number = !Optional<T> && requires(const T& value) {
  T(uint32_t(value.value()));
};
template <class T>
concept Array = requires(const T& value) {
  value[value.size() - 1];
};

template <class T>
void appendStrep(std::string& out, const T& value);
template <class T>
void readStrep(CharRange& in, T& value);

template <HasFields T>
void appendFields(std::string& out, const T& value) {
  std::string_view names = T::KivFields::names;
  out.append("Value('").append(T::KivFields::type).append("', ** {");
  const char* between = "'";
  auto append = [&](const auto& field) {
    out.append(between).append(nextName(names)).append("': ");
    appendStrep(out, field);
    between = ", '";
  };
  value.withFields([&](const auto&... field) { (append(field), ...); });
  out += "})";
}

template <HasFields T>
void readFields(CharRange& in, T& value) {
  std::string_view names = T::KivFields::names;
  in.needString("Value('" + std::string(T::KivFields::type) + "', ** {");
  const char* between = "'";
  auto read = [&](auto& field) {
    std::string_view name = nextName(names);
    in.needString(between + std::string(name) + "': ");
    between = ", '";
    try {
      readStrep(in, field);
    } catch (const RangeError& error) {
      throw AttributeError(name, error);
    }
  };
  value.withFields([&](auto&... field) { (read(field), ...); });
  in.needString("})");
}

template <Array T>
void readArray(CharRange& in, T& value) {
  in.needString("[");
  for (uint32_t i = 0; !in.skip("]"); ++i) {
    if (i > 0) in.needString(", ");
    if constexpr (requires { value.resize(i); }) value.resize(i + 1);
    if (i >= value.size()) throw RangeError("too many elements");
    readStrep(in, value[i]);
  }
}

template <class T>
void appendStrep(std::string& out, const T& value) {
  if constexpr (HasFields<T>) {
    appendFields(out, value);
  } else if constexpr (std::is_same_v<T, std::string>) {
    appendQuoted(out, value);
  } else if constexpr (std::unsigned_integral<T>) {
    out += std::to_string(value);
  } else if constexpr (std::floating_point<T>) {
    appendDouble(out, value);
  } else if constexpr (Enumeration<T>) {
    out += stringValue(value);
  } else if constexpr (Named<T>) {
    appendQuoted(out, value.stringValue());
  } else if constexpr (Number<T>) {
    out += std::to_string(value.value());
  } else if constexpr (Array<T>) {
    const char* between = "[";
    for (const auto& element : value) appendStrep(out += std::exchange(between, ", "), element);
    out += value.empty() ? "[]" : "]";
  } else {
    value ? appendStrep(out, *value) : void(out += "None");
  }
}

template <class T>
void readStrep(CharRange& in, T& value) {
  if constexpr (HasFields<T>) {
    readFields(in, value);
  } else if constexpr (std::is_same_v<T, std::string>) {
    value = in.needQuoted();
  } else if constexpr (std::unsigned_integral<T>) {
    value = static_cast<T>(in.needNumber(std::numeric_limits<T>::max()));
  } else if constexpr (std::floating_point<T>) {
    value = static_cast<T>(in.needDouble());
  } else if constexpr (Enumeration<T>) {
    value =
        static_cast<T>(in.needEnumerator(kivEnumerators(T()), std::numeric_limits<std::underlying_type_t<T>>::max()));
  } else if constexpr (Named<T>) {
    value = T(in.needQuoted());
  } else if constexpr (Number<T>) {
    value = T(static_cast<uint32_t>(in.needNumber(UINT32_MAX)));
  } else if constexpr (Array<T>) {
    readArray(in, value);
  } else {
    value.reset();
    if (!in.skip("None")) readStrep(in, value.emplace());
  }
}

template <class T>
std::string valueToStrep(const T& value) {
  std::string text;
  appendStrep(text, value);
  return text;
}

template <class T>
T strepToValue(std::string_view text) {
  CharRange in(text);
  T value{};
  readStrep(in, value);
  in.checkAllDataConsumed();
  return value;
}

// What `out << value` calls for values that list their fields.
template <class Stream>
struct Printer {
  template <class T>
  static void print(Stream& out, const T& value) {
    if constexpr (requires { value.print(out); }) {
      value.print(out);
    } else {
      write(out, valueToStrep(value));
    }
  }
};

}  // namespace Kiv
