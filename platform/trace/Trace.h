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

// The name under which a source file traces, and where its messages go. Files may share a name. A module lives until
// the end of the process. A file that also traces under a second name declares another Module for it, and passes that
// to TRACE_IN.
class Module {
 public:
  enum Way : uint8_t { kRing = 1, kText = 2 };

  explicit Module(const char* name, HandlerName handlerName = HandlerName::signature);
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;

  const char* name() const { return name_; }
  HandlerName handlerName() const { return handlerName_; }
  bool on(int level) const { return ways_[level] != 0; }
  bool on(int level, Way way) const { return ways_[level] & way; }

 private:
  friend class Modules;
  const char* name_;
  HandlerName handlerName_;
  uint8_t ways_[kLevels];  // the ways that are open, for each level; all closed before the constructor runs
};

// Switches text lines: "FecConfigSm=89,Lfib*=9" gives levels 8 and 9 to the module FecConfigSm, and level 9 to all
// whose names begin with Lfib, whether they are loaded already or come later. Where several parts fit a module, be it
// from an earlier call, the last one holds; "*=" ends all lines. The environment variable TRACE_LEVELS is read in this
// way at the start. Returns false when a part could not be read; the other parts hold.
bool textLevelsAre(std::string_view levels);

// One place in the code that traces.
struct Point {
  // How a message of this point begins: with the name of its function. `values`: the message has values.
  std::string beginning(bool values) const;

  Module& module;
  int level;
  const char* function;  // its signature
  bool isHandler = false;
  const char* text = "";  // set by the first message
  uint32_t number = 0;    // its number in the table of the ring file
  uint32_t file = 0;      // the ring file in which it has this number; 0 for none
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

// A handler's record in the ring file.
struct RecordPlace {
  char* begin;
  uint64_t lap;  // how often the ring had begun again before this record
  uint64_t ticks;
  uint32_t file;
};

struct Value {
  const void* object;
  Printer print;
};
void writeLine(Point& point, const char* text, std::initializer_list<Value> values);

// The caller writes the values of a record between these two calls. beginRecord() returns room for kMaxArguments bytes,
// or null when there is no ring file. For a handler, endRecord() notes in `place` where the record is; for all others
// `place` is null.
inline constexpr size_t kMaxArguments = 480;
char* beginRecord(Point& point, const char* text, void (*addForm)(std::string&));
void endRecord(const Point& point, char* end, RecordPlace* place);

// Writes a message to the ways that are open. Not inlined, so that all places that trace values of these types share
// one copy of the code.
template <class... T>
[[gnu::noinline]] void write(Point& point, RecordPlace* place, const char* text, const T&... values) {
  constexpr size_t kFixed = (Arguments::fixedSize<T>() + ... + 0);
  static_assert(kFixed <= kMaxArguments);
  if (point.module.on(point.level, Module::kText)) [[unlikely]]
    writeLine(point, text, {{&values, print<T>}...});
  const auto addForm = []([[maybe_unused]] std::string& form) { (Arguments::addForm<T>(form), ...); };
  if (char* const begin = beginRecord(point, text, addForm)) {
    Arguments arguments(begin, kMaxArguments - kFixed);
    (arguments.add(values), ...);
    endRecord(point, arguments.end(), place);
  }
}

// A message is a text with values, values alone, or nothing.
class Message {
 public:
  explicit Message(Point& point, RecordPlace* place = nullptr) : point_(point), place_(place) {}

  template <class... T>
  void operator()(TextFor<std::type_identity_t<T>...> text, const T&... values) const {
    write(point_, place_, text.text, values...);
  }
  template <class First, class... T>
  requires(!std::is_array_v<First>) void operator()(const First& first, const T&... values) const {
    write(point_, place_, "", first, values...);
  }
  void operator()() const { write(point_, place_, ""); }

 private:
  Point& point_;
  RecordPlace* const place_;
};

// Exists while a handler runs: counts the call depth, and adds the duration to the record of the handler.
class Handler {
 public:
  Handler() = default;
  Handler(const Handler&) = delete;
  Handler& operator=(const Handler&) = delete;
  ~Handler() {
    if (entered_) leave();
  }

  Message enter(Point& point) {
    entered_ = true;
    record_.file = 0;
    ++depth;
    return Message(point, &record_);
  }

  static int depth;  // how many handlers run

 private:
  void leave();

  bool entered_ = false;
  RecordPlace record_;  // valid only when entered_ is true
};

}  // namespace Trace

#define TRACE_MODULE(...) static ::Trace::Module traceModule(__VA_ARGS__)

#define TRACE_IN(MODULE, LEVEL, ...)                                                  \
  do {                                                                                \
    if ((MODULE).on(LEVEL)) [[unlikely]] {                                            \
      static constinit ::Trace::Point tracePoint{MODULE, LEVEL, __PRETTY_FUNCTION__}; \
      ::Trace::Message{tracePoint}(__VA_ARGS__);                                      \
    }                                                                                 \
  } while (false)
#define TRACE_AT(LEVEL, ...) TRACE_IN(traceModule, LEVEL, __VA_ARGS__)
#define TRACE_DECISION(...) TRACE_AT(::Trace::kDecisionLevel, __VA_ARGS__)

#define TRACE_HANDLER(...) TRACE_HANDLER_AS(TRACE_JOIN(traceHandler, __LINE__), __VA_ARGS__)
#define TRACE_HANDLER_AS(HANDLER, ...)                                                                          \
  ::Trace::Handler HANDLER;                                                                                     \
  if (traceModule.on(::Trace::kHandlerLevel)) [[unlikely]] {                                                    \
    static constinit ::Trace::Point tracePoint{traceModule, ::Trace::kHandlerLevel, __PRETTY_FUNCTION__, true}; \
    HANDLER.enter(tracePoint)(__VA_ARGS__);                                                                     \
  }                                                                                                             \
  static_assert(true)
#define TRACE_JOIN(A, B) TRACE_JOIN_(A, B)
#define TRACE_JOIN_(A, B) A##B
