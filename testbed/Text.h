#pragma once
#include <set>
#include <sstream>
#include <string>

// Tests compare texts and sets where they can, because a failure then shows what differs.
namespace Testbed {

using Lines = std::set<std::string>;

// All parts, written one after the other.
template <class... T>
std::string text(const T&... parts) {
  std::ostringstream out;
  (out << ... << parts);
  return out.str();
}

// "first; second; third"
std::string listed(const auto& texts) {
  std::string list;
  for (const std::string& next : texts) list += (list.empty() ? "" : "; ") + next;
  return list;
}

// The members of an entity's collection, which has no iterators that a std::set would take.
template <class T>
std::set<T> setOf(const auto& values) {
  std::set<T> result;
  for (const T& value : values) result.insert(value);
  return result;
}

}  // namespace Testbed
