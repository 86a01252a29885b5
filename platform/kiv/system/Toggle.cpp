/*
 * Answers whether a toggle is on, from a text file in the directory that TOGGLE_DIR names. The
 * first question about a toggle and file reads the file and stores the answer; later ones get the
 * stored state, whatever the file or their default says by then. ToggleHeld changes that same
 * state and puts it back when it ends.
 */
#include "platform/kiv/system/Toggle.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <optional>
#include <string>

#include "platform/lumo/Report.h"

namespace Kiv {
namespace {

struct Toggle {
  std::string name;
  std::string file;
  bool on;
};

// The word after `toggle` in the text of a file, such as "true"; none when the toggle isn't listed.
std::optional<std::string_view> valueIn(std::string_view text, const std::string& toggle) {
  constexpr char blanks[] = " \t\r\n";
  const std::string key = '"' + toggle + '"';
  // The quoted name may also occur as a value, so a match counts only if a colon follows. In {"a":
  // "off", "off" : false} the first "off" is followed by a comma and skipped, and the second
  // yields false.
  for (size_t at = text.find(key); at != text.npos; at = text.find(key, at + 1)) {
    size_t colon = text.find_first_not_of(blanks, at + key.size());
    if (colon == text.npos || text[colon] != ':') continue;
    // With nothing after the colon the search gives npos, and remove_prefix() mustn't go past the
    // end; min() makes the value empty instead.
    text.remove_prefix(std::min(text.find_first_not_of(blanks, colon + 1), text.size()));
    return text.substr(0, text.find_first_of(" \t\r\n,}"));
  }
  return std::nullopt;
}

bool readToggle(const std::string& toggle, const std::string& file, bool byDefault) {
  const char* directory = std::getenv("TOGGLE_DIR");
  if (!directory) return byDefault;
  const std::string path = std::string(directory) + '/' + file;
  std::ifstream in(path);
  std::string text;
  std::getline(in, text, '\0');  // reads the whole file, as a text has no '\0'
  // A missing file is an ordinary case and gives the default without a report; other failures to
  // open or read are reported.
  if (in.bad() || (!in.is_open() && errno != ENOENT)) {
    Lumo::report(path + ": can't read " + toggle + ": " + std::strerror(errno));
    return byDefault;
  }
  const auto value = valueIn(text, toggle);
  if (!value) return byDefault;
  // A quoted "true" keeps its quotes in the value, so it counts as neither.
  if (*value == "true" || *value == "false") return *value == "true";
  Lumo::report(path + ": " + toggle + " is neither true nor false");
  return byDefault;
}

// Returns a reference to the stored state, through which ToggleHeld can change it for all who ask
// later.
bool& stateOf(std::string_view toggle, std::string_view file, bool byDefault) {
  static std::deque<Toggle> known;  // a deque, because references to its elements are returned
  for (Toggle& each : known)
    if (each.name == toggle && each.file == file) return each.on;
  Toggle& added = known.emplace_back(Toggle{std::string(toggle), std::string(file), byDefault});
  added.on = readToggle(added.name, added.file, byDefault);
  return added.on;
}

}  // namespace

bool getToggleState(std::string_view toggle, std::string_view file, bool byDefault) {
  return stateOf(toggle, file, byDefault);
}

// Looking up the state reads the file if nobody has asked yet, so before_ holds the real answer.
// Holds on the same toggle must end in reverse order, as each restores what it found.
ToggleHeld::ToggleHeld(std::string_view toggle, std::string_view file, bool on)
    : state_(stateOf(toggle, file, true)), before_(state_) {
  state_ = on;
}
ToggleHeld::~ToggleHeld() { state_ = before_; }

}  // namespace Kiv
