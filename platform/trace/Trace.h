#pragma once
#include "platform/trace/Arguments.h"

// Traces tell the person who debugs the agent what it did.
//
//   TRACE_MODULE("FecConfigSm");                               // once at the top of a source
//
//   void FecConfigSm::handleViaAdd(const FwdEqvClass& fec, const FibVia& via) {
//     TRACE_HANDLER("FEC:{}, FibVia: {}", fec, via);           // first line of a handler; also (fec, via), or () alone
//     ...
//     TRACE_DECISION("Adding FibVia: {} ---> {}", via, lsr);   // what was decided, and on what ground
//     TRACE_AT(1, "source mismatch: {} / {}", a, b);           // any other level
//
// A message goes two ways. The ring file (platform/trace/Ringlog.h), once it is open, takes every message in a binary
// form that costs some ten nanoseconds; it survives the process, and the program `ringlog` prints it. Text lines on the
// standard error output are for watching: textLevelsAre() switches them on for single modules and levels.
//
// Levels are 0 to 9. Handlers trace at 8, with their signature, call depth and duration; decisions at 9. While neither
// way is open for a module's level, a trace is one test of one byte: not even its values are evaluated.
//
// Values are numbers, texts and whatever has an operator<<. A text has one {} for each value; values without a text are
// separated by blanks. Traces belong to the thread of the event loop.
namespace Trace {

constexpr int kLevels = 10;
constexpr int kHandlerLevel = 8;
constexpr int kDecisionLevel = 9;

// How the text of a handler begins: "void Mpls::FecSm::handleVia(const Mpls::Via&)" or "FecSm::handleVia()".
enum class HandlerName : uint8_t { signature, brief };

// What a source traces as. Sources may share a name. A module lives until the end of the process. A source that traces
// under a second name has another module beside traceModule, and names it to TRACE_IN.
class Module {
 public:
  explicit Module(const char* name, HandlerName handlerName = HandlerName::signature);
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;

  const char* name() const { return name_; }
  HandlerName handlerName() const { return handlerName_; }
  bool on(int level) const { return ways_[level] != 0; }

 private:
  friend class Modules;
  const char* name_;
  HandlerName handlerName_;
  uint8_t ways_[kLevels];  // the ways that are open, for each level; all closed before the constructor runs
};

// Switches text lines: "FecConfigSm=89,Lfib*=9" gives levels 8 and 9 to the module FecConfigSm, and level 9 to all
// whose names begin with Lfib, whether they are loaded already or come later. The last word on a module holds; "*="
// ends all lines. The environment variable TRACE_LEVELS is read in this way at the start. Returns false when a part
// could not be read; the other parts hold.
bool textLevelsAre(std::string_view levels);

// One place in the code that traces.
struct Point {
  // What stands before the text of a message with so many values.
  std::string beginning(size_t values) const;

  Module& module;
  int level;
  const char* function;  // its signature
  bool isHandler = false;
  const char* text = "";  // from the first message on
  uint32_t number = 0;    // in the ring file
  uint32_t file = 0;      // the ring file in which it has this number; 0 for none
};

struct Value {
  const void* object;
  void (*addTo)(Arguments&, const void* object);
};

// A text and references to the values for it; lives as long as the expression that makes it.
template <size_t count>
struct Message {
  const char* text;
  Value values[count ? count : 1];
};

template <class... T>
struct TextFor {
  consteval TextFor(const char* literal) : text(literal) {
    size_t places = 0;
    for (const char* c = literal; *c; ++c) places += c[0] == '{' && c[1] == '}';
    if (places != sizeof...(T)) throw "the text of a trace needs one {} for each value";
  }
  const char* text;
};

template <class T>
Value reference(const T& value) {
  return {&value, [](Arguments& to, const void* object) { to.add(*static_cast<const T*>(object)); }};
}
template <class... T>
Message<sizeof...(T)> message(TextFor<std::type_identity_t<T>...> text, const T&... values) {
  return {text.text, {reference(values)...}};
}
template <class First, class... T>
requires(!std::is_array_v<First>) Message<1 + sizeof...(T)> message(const First& first, const T&... values) {
  return {"", {reference(first), reference(values)...}};
}
inline Message<0> message() { return {"", {}}; }

void write(Point& point, const char* text, const Value* values, size_t count);
template <size_t count>
void write(Point& point, const Message<count>& message) {
  write(point, message.text, message.values, count);
}

// A handler's record in the ring file.
struct RecordPlace {
  char* begin;
  uint64_t lap;  // of the ring
  uint64_t ticks;
  uint32_t file;
};

// The run of one handler.
class Handler {
 public:
  Handler() = default;
  Handler(const Handler&) = delete;
  Handler& operator=(const Handler&) = delete;
  ~Handler() {
    if (entered_) leave();
  }

  template <size_t count>
  void enter(Point& point, const Message<count>& message) {
    entered_ = true;
    enter(point, message.text, message.values, count);
  }

 private:
  void enter(Point& point, const char* text, const Value* values, size_t count);
  void leave();

  bool entered_ = false;
  RecordPlace record_;  // when entered
};

}  // namespace Trace

#define TRACE_MODULE(...) static ::Trace::Module traceModule(__VA_ARGS__)

#define TRACE_IN(MODULE, LEVEL, ...)                                                  \
  do {                                                                                \
    if ((MODULE).on(LEVEL)) [[unlikely]] {                                            \
      static constinit ::Trace::Point tracePoint{MODULE, LEVEL, __PRETTY_FUNCTION__}; \
      ::Trace::write(tracePoint, ::Trace::message(__VA_ARGS__));                      \
    }                                                                                 \
  } while (false)
#define TRACE_AT(LEVEL, ...) TRACE_IN(traceModule, LEVEL, __VA_ARGS__)
#define TRACE_DECISION(...) TRACE_AT(::Trace::kDecisionLevel, __VA_ARGS__)

#define TRACE_HANDLER(...) TRACE_HANDLER_AS(TRACE_JOIN(traceHandler, __LINE__), __VA_ARGS__)
#define TRACE_HANDLER_AS(HANDLER, ...)                                                                          \
  ::Trace::Handler HANDLER;                                                                                     \
  if (traceModule.on(::Trace::kHandlerLevel)) [[unlikely]] {                                                    \
    static constinit ::Trace::Point tracePoint{traceModule, ::Trace::kHandlerLevel, __PRETTY_FUNCTION__, true}; \
    HANDLER.enter(tracePoint, ::Trace::message(__VA_ARGS__));                                                   \
  }                                                                                                             \
  static_assert(true)
#define TRACE_JOIN(A, B) TRACE_JOIN_(A, B)
#define TRACE_JOIN_(A, B) A##B
