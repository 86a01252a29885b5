#pragma once
#include <string>
#include <vector>

#include "platform/trace/Trace.h"

namespace Trace {

// All modules of the process. Decides for each of their levels whether its messages go to the ring file and to text
// lines.
class Modules {
 public:
  // The levels whose lines are on, as bits, for the module of this name or for all whose names begin with it.
  struct TextRule {
    std::string name;
    bool isBeginning;
    uint16_t levels;
  };

  static Modules& all();

  void add(Module& module);
  void ringIs(bool open);
  const std::vector<TextRule>& textRules() const { return textRules_; }
  void textRulesAre(std::vector<TextRule> rules);  // of several rules that fit a module, the last one holds

 private:
  Modules();
  void review(Module& module) const;
  void reviewAll() const;

  std::vector<Module*> modules_;
  bool ring_ = false;
  std::vector<TextRule> textRules_;
};

}  // namespace Trace
