#include "platform/trace/Trace.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ostream>

#include "platform/trace/Line.h"
#include "platform/trace/TextCapture.h"

TRACE_MODULE("TraceTest");

namespace {

struct Via {
  int hop;
  friend std::ostream& operator<<(std::ostream& out, const Via& via) { return out << "via " << std::hex << via.hop; }
};
enum class Split : uint8_t { transit = 3 };

struct Machine {
  void handleVia(const Via& via, int again) {
    TRACE_HANDLER("via: {}, again: {}", via, again);
    signature = __PRETTY_FUNCTION__;
    if (again > 0) handleVia(via, again - 1);
    auto decide = [&] { TRACE_DECISION("Adding {} ---> {}", via, std::string("lsr")); };
    decide();
  }
  std::string signature;  // as this compiler spells it
};

TEST(Trace, WritesTheLinesThatAreOn) {
  Trace::TextCapture traces("TraceTest=89");
  Machine machine;
  machine.handleVia({255}, 1);
  EXPECT_EQ(traces.take(), "[1] " + machine.signature + " via: via ff, again: 1\n" +  //
                               "[2] " + machine.signature + " via: via ff, again: 0\n" +
                               "handleVia: Adding via ff ---> lsr\n"
                               "handleVia: Adding via ff ---> lsr\n");
}

namespace brief {
TRACE_MODULE("TraceTestBrief", Trace::HandlerName::brief);

struct Writer {
  template <class... T>
  void handleWork(const T&... value) {
    TRACE_HANDLER(value...);
  }
};
}  // namespace brief

TEST(Trace, PrintsEveryKindOfValue) {
  Trace::TextCapture traces("TraceTestBrief=8");
  brief::Writer().handleWork();
  const char* none = nullptr;
  brief::Writer().handleWork(Split::transit, true, 'c', uint8_t{7}, int8_t{-7}, INT64_MIN, 0.25, "two\nlines", none);
  EXPECT_EQ(traces.take(),
            "[1] Writer::handleWork()\n"
            "[1] Writer::handleWork() 3 1 c 7 -7 -9223372036854775808 0.25 two lines null\n");
}

TEST(Trace, EvaluatesNothingWhileItIsOff) {
  int evaluated = 0;
  auto trace = [&] {
    TRACE_HANDLER("{}", ++evaluated);
    TRACE_DECISION("{}", ++evaluated);
    TRACE_AT(1, "{}", ++evaluated);
  };
  Trace::TextCapture traces("*=");
  trace();
  EXPECT_EQ(evaluated, 0);
  Trace::textLevelsAre("TraceTest=1");
  trace();
  EXPECT_EQ(evaluated, 1);
}

TEST(Trace, LevelsHoldForModulesThatComeLater) {
  Trace::TextCapture traces("*=");
  EXPECT_TRUE(Trace::textLevelsAre("TraceTestLa*=19,TraceTestLater=1,TraceTest=9"));
  static Trace::Module later("TraceTestLater"), last("TraceTestLast");
  EXPECT_TRUE(later.on(1) && !later.on(9));
  EXPECT_TRUE(last.on(1) && last.on(9) && !last.on(8));

  EXPECT_FALSE(Trace::textLevelsAre("TraceTestLater,=1,TraceTestLast=x,TraceTest=1"));
  EXPECT_TRUE(later.on(1) && last.on(1));
  EXPECT_TRUE(traceModule.on(1) && !traceModule.on(9));
}

TEST(TraceDeathTest, EnvironmentSwitchesLines) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // which runs the program anew
  setenv("TRACE_LEVELS", "TraceTest=9", 1);
  auto traceAndLeave = [] {
    TRACE_DECISION("seen");
    std::_Exit(0);
  };
  EXPECT_EXIT(traceAndLeave(), testing::ExitedWithCode(0), "TraceTest 9 TestBody: seen\n");
  unsetenv("TRACE_LEVELS");
}

TEST(Trace, FindsNamesInSignatures) {
  struct {
    const char* signature;
    const char* name;
    const char* qualified;
  } cases[] = {
      {"void Mpls::FecSm::handleVia(const Fec&, std::function<void(int)>) const", "handleVia", "FecSm::handleVia"},
      {"std::map<int, std::string>& Sm<std::pair<int, Kiv::X> >::get(T) [with T = int]", "get",
       "Sm<std::pair<int, Kiv::X> >::get"},
      {"Mpls::FecSm::FecSm(int)::<lambda(auto:1)> [with auto:1 = int]", "FecSm", "FecSm::FecSm"},
      {"Mpls::FecSm::~FecSm()", "~FecSm", "FecSm::~FecSm"},
      {"auto (anonymous namespace)::f(int)::(anonymous class)::operator()() const", "f", "(anonymous namespace)::f"},
      {"int main(int, char**)", "main", "main"},
      {"", "", ""},
  };
  for (auto& c : cases) {
    EXPECT_EQ(Trace::functionName(c.signature, 1), c.name);
    EXPECT_EQ(Trace::functionName(c.signature, 2), c.qualified);
  }
}

}  // namespace
