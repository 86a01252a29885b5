#pragma once
#include <string_view>

namespace Kiv {

// Whether a feature is switched on, for the life of the process: the first question decides.
//
// The answers stand in files of the directory that the environment variable TOGGLE_DIR names, one for each library:
// {"FibGenMountPath": false, ...}. Where that says nothing, the default holds, and where a file can't be read, an error
// line says so too. Cheap enough to ask for every route.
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
