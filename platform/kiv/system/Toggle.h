#pragma once
#include <string_view>

namespace Kiv {

// Whether a feature is switched on. The first call for a toggle reads it, and later ones return the same.
//
// The toggles are in files of the directory that the environment variable TOGGLE_DIR names, one file for each library:
// {"FibGenMountPath": false, ...}. Where the file says nothing of a toggle, the default holds; so it does where the
// file can't be read, after an error line. Cheap enough to ask for every route.
bool getToggleState(std::string_view toggle, std::string_view file, bool byDefault = true);

// For tests: the feature is on or off while this lives.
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
