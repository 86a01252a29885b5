#pragma once
#include <string_view>

namespace Kiv {

// Whether a feature is switched on. The first call for a toggle reads it, and later ones return the same.
//
// The toggles are in files of the directory that the environment variable TOGGLE_DIR names, one file for each library:
// {"FibGenMountPath": false, ...}. Without TOGGLE_DIR, without the file, and for a toggle that the file doesn't list,
// the default holds. It also holds, after an error line, when the file can't be read or the toggle is neither true nor
// false. Cheap enough to ask for every route.
bool getToggleState(std::string_view toggle, std::string_view file, bool byDefault = true);

// For tests: while an object of this class exists, the feature is on or off as given.
class ToggleHeld {
 public:
  ToggleHeld(std::string_view toggle, std::string_view file, bool on);
  ToggleHeld(const ToggleHeld&) = delete;
  ToggleHeld& operator=(const ToggleHeld&) = delete;
  ~ToggleHeld();

 private:
  bool& state_;
  const bool before_;
};

}  // namespace Kiv
