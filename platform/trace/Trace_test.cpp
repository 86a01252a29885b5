#include "platform/trace/Trace.h"

#include <gtest/gtest.h>

#include <ostream>

#include "platform/trace/TextCapture.h"

TRACE_MODULE("TraceTest");

namespace {

Trace::Module briefModule("TraceTestBrief", Trace::HandlerName::brief);

struct Via {
  int hop;
  friend std::ostream& operator<<(std::ostream& out, const Via& via) { return out << "via " << std::hex << via.hop; }
};
enum class Split : uint8_t { transit = 3 };

struct Machine {
  void handleVia(const Via& via, int depth) {
    TRACE_HANDLER("via: {}, depth {}", via, depth);
    if (depth > 0) handleVia(via, depth - 1);
    auto decide = [&] { TRACE_DECISION("Adding {} ---> {}", via, std::string("lsr")); };
    decide();
  }
  template <class T>
  void handleAny(const T& value) {
    auto& traceModule = briefModule;
    TRACE_HANDLER(value, Split::transit, true, 'c', uint8_t{7}, -2.5);
  }
};

TEST(Trace, WritesTheLinesThatAreOn) {
  Trace::TextCapture traces("TraceTest=89");
  Machine().handleVia({255}, 1);
  EXPECT_EQ(traces.take(),
            "[1] void {anonymous}::Machine::handleVia(const {anonymous}::Via&, int) via: via ff, depth 1\n"
            "[2] void {anonymous}::Machine::handleVia(const {anonymous}::Via&, int) via: via ff, depth 0\n"
            "handleVia: Adding via ff ---> lsr\n"
            "handleVia: Adding via ff ---> lsr\n");
}

TEST(Trace, ThatIsOffEvaluatesNothing) {
  int evaluated = 0;
  auto value = [&] { return ++evaluated; };
  auto trace = [&] {
    TRACE_HANDLER("{}", value());
    TRACE_DECISION("{}", value());
    TRACE_AT(1, "{}", value());
  };
  Trace::TextCapture traces("*=");
  trace();
  EXPECT_EQ(evaluated, 0);
  Trace::textLevelsAre("TraceTest=1");
  trace();
  EXPECT_EQ(evaluated, 1);
}

}  // namespace
