#pragma once
#include <charconv>
#include <string_view>

namespace Kiv {

// Whether the text is a number of that type and nothing else; then `value` is set.
template <class T>
bool textToNumber(std::string_view text, T& value) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  return error == std::errc() && end == text.data() + text.size();
}

}  // namespace Kiv
