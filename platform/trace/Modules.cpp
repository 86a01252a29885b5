/*
 * Works out for each level of a module whether its messages go to the ring and to text lines, and
 * stores the answer in the module's ways_. Rules come from TRACE_LEVELS when the one Modules
 * object is made, and later through textLevelsAre(). A module is reviewed when its constructor
 * registers it, and again with all others whenever the rules or the state of the ring are set.
 */
#include "platform/trace/Modules.h"

#include <algorithm>
#include <cstdlib>

#include "platform/lumo/Report.h"

namespace Trace {
namespace {

// Reads "Name=89" or "Begin*=89"; false when it is neither.
bool readRule(std::string_view text, Modules::TextRule& rule) {
  size_t equals = text.find('=');
  if (equals == text.npos || equals == 0) return false;
  std::string_view name = text.substr(0, equals);
  rule.isBeginning = name.ends_with('*');
  if (rule.isBeginning) name.remove_suffix(1);
  rule.name = name;
  rule.levels = 0;
  for (char c : text.substr(equals + 1)) {
    if (c < '0' || c > '9') return false;
    // One bit for each digit: "89" gives 0x300, and "Name=" gives 0, a rule that turns text lines
    // off.
    rule.levels |= 1u << (c - '0');
  }
  return true;
}

bool fits(const Modules::TextRule& rule, std::string_view module) {
  return rule.isBeginning ? module.starts_with(rule.name) : module == rule.name;
}

// Adds the rules of the text; false when some of it could not be read.
bool addRules(std::vector<Modules::TextRule>& rules, std::string_view text) {
  bool readable = true;
  while (!text.empty()) {
    std::string_view part = text.substr(0, text.find(','));
    text.remove_prefix(std::min(text.size(), part.size() + 1));
    Modules::TextRule rule;
    if (!readRule(part, rule)) {
      readable = false;
      continue;
    }
    // The new rule goes to the end even when it replaces an old one, so it wins over all earlier
    // rules that fit: after "A*=8,AB=9,A*=7" the module AB has level 7 only.
    std::erase_if(rules, [&](auto& r) { return r.name == rule.name && r.isBeginning == rule.isBeginning; });
    rules.push_back(std::move(rule));
  }
  return readable;
}

}  // namespace

Modules& Modules::all() {
  static auto& modules = *new Modules;  // never destroyed: static objects may trace until the end of the process
  return modules;
}

Modules::Modules() {
  const char* levels = std::getenv("TRACE_LEVELS");
  if (levels && !addRules(textRules_, levels)) Lumo::report("TRACE_LEVELS: cannot read all of " + std::string(levels));
}

void Modules::add(Module& module) {
  // Only the pointer is kept, and nothing here removes it, so a module must live as long as
  // reviews can happen.
  modules_.push_back(&module);
  review(module);
}

void Modules::ringIs(bool open) {
  ring_ = open;
  reviewAll();
}

void Modules::textRulesAre(std::vector<TextRule> rules) {
  textRules_ = std::move(rules);
  reviewAll();
}

void Modules::review(Module& module) const {
  unsigned text = 0;
  for (auto& rule : textRules_)
    if (fits(rule, module.name())) text = rule.levels;
  for (int level = 0; level < kLevels; ++level)
    module.ways_[level] = (ring_ ? Module::kRing : 0) | (text >> level & 1 ? Module::kText : 0);
}

void Modules::reviewAll() const {
  for (Module* module : modules_) review(*module);
}

Module::Module(const char* name, HandlerName handlerName) : name_(name), handlerName_(handlerName) {
  Modules::all().add(*this);
}

bool textLevelsAre(std::string_view levels) {
  auto rules = Modules::all().textRules();
  bool readable = addRules(rules, levels);
  Modules::all().textRulesAre(std::move(rules));
  return readable;
}

}  // namespace Trace
