#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/trace/Modules.h"

namespace Trace {

// For tests. While a TextCapture exists, the given levels are on (see textLevelsAre), and it takes the messages in
// place of standard error.
//
//   Trace::TextCapture traces("FecConfigSm=9");
//   ...
//   EXPECT_EQ(traces.take(), "handleViaAdd: FEC protected\n");
class TextCapture {
 public:
  explicit TextCapture(std::string_view levels);
  TextCapture(const TextCapture&) = delete;
  TextCapture& operator=(const TextCapture&) = delete;
  ~TextCapture();

  // What has come since the last call: the messages, a line each, without time, module and level.
  std::string take();

 private:
  std::vector<Modules::TextRule> rulesBefore_;
  std::string* outputBefore_;
  std::string messages_;
};

}  // namespace Trace
