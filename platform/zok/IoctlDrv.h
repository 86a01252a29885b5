#pragma once
#include <string>
#include <utility>
#include <vector>

#include "platform/lumo/Ptr.h"

namespace Zok {

// The forwarding driver, which takes commands in text.
class IoctlDrvInterface : public Lumo::Object {
 public:
  // Negative when the driver refuses, with the reason in errno.
  virtual int command(const std::string& text) = 0;
  // Gives the driver a command. When it refuses, traces the reason and returns false.
  bool tell(const std::string& text);
};

// Stands in for the driver: it accepts every command, and keeps it for takeCommands().
class IoctlDrvFab final : public IoctlDrvInterface {
 public:
  int command(const std::string& text) override {
    commands_.push_back(text);
    return 0;
  }
  // Returns the commands that have come since the last call.
  std::vector<std::string> takeCommands() { return std::exchange(commands_, {}); }

 private:
  std::vector<std::string> commands_;
};

}  // namespace Zok
