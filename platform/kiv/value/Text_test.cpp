/*
 * Checks the text form of values from both sides. A value is written and compared with the
 * expected words, then read back and compared with the original, and damaged text has to be
 * refused with an error. Enumerations are tested by name and by number. The last test covers the
 * shorter form from Testbed::text(), which leaves out some details and is only written here, not
 * read.
 */
#include "platform/kiv/value/Text.h"

#include <gtest/gtest.h>

#include <limits>

#include "platform/fib/FecId.h"
#include "platform/fib/FibVia.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/RouteKey.h"
#include "platform/mpls/types/RouterId.h"
#include "platform/mpls/types/Source.h"
#include "platform/mpls/types/Via.h"
#include "platform/routing/VrfName.h"
#include "testbed/Text.h"

namespace {

// blue follows red and so is 5, which leaves 1 to 3 and everything from 6 up without a name.
KIV_ENUM(Colour, uint8_t, none, red = 4, blue)

struct Everything {
  Mpls::FwdEqvClass fec;
  Zonet::MplsLabelOperation operation;
  double time = 0;
  std::string name;
  std::optional<Mpls::RouteKey> route;
  std::optional<bool> strict;
  Colour colour = Colour::none;
  L3::VrfName vrf;
  Mpls::RouterId router;
  KIV_FIELDS(Everything, fec, operation, time, name, route, strict, colour, vrf, router)
};

const Mpls::FibVia kVia{.nextHop = Zonet::IpGenAddr("10.0.1.2"), .intf = Zonet::IntfId("Ethernet1")};

TEST(Text, WritesTypeAndFields) {
  EXPECT_EQ(Kiv::valueToStrep(kVia),
            "Value('Mpls::FibVia', ** {'nextHop': '10.0.1.2', 'intf': 'Ethernet1', 'weight': 1, 'flag': 0})");
}

TEST(Text, ReadsBackWhatItWrites) {
  // Each field holds something awkward: the name has a quote, a backslash, a comma and a brace
  // that could be taken for syntax, label 0 and false must stay distinct from an absent optional,
  // and 77 is a Colour without a name.
  Everything full{.fec = Mpls::FwdEqvClass::prefixAlgoFec(Zonet::IpGenPrefix("2001:db8::/32"), 128),
                  .operation = {.action = Zonet::MplsLabelAction::swap, .labelStack = {200, 300, 400}},
                  .time = std::numeric_limits<double>::infinity(),
                  .name = "it's a \\ and, }",
                  .route = Mpls::RouteKey::fromLabel(0),
                  .strict = false,
                  .colour = static_cast<Colour>(77),
                  .vrf = "default",
                  .router = {.rtrIdValue = {2, 2, 2, 2}, .lblSpaceValue = 7}};
  // The default value covers the empty optionals. 0.1 has no exact binary form, so it comes back
  // equal only if enough digits are written.
  for (const Everything& value : {Everything(), full, Everything{.time = 0.1, .colour = Colour::blue}}) {
    EXPECT_EQ(Kiv::strepToValue<Everything>(Kiv::valueToStrep(value)), value) << value;
  }
}

TEST(Text, RefusesWhatIsNoValue) {
  const std::string good = Kiv::valueToStrep(kVia);
  // Replaces the first occurrence of part, which has to be in the good text: otherwise find()
  // gives npos and replace() throws std::out_of_range.
  auto with = [&](const char* part, const char* instead) {
    std::string text = good;
    return text.replace(text.find(part), std::string(part).size(), instead);
  };
  // In order: a trailing space, a lost closing bracket, no text, a wrong type, a wrong field name,
  // a negative flag, and a weight without its value.
  for (const std::string& text : {good + " ", good.substr(0, good.size() - 1), std::string(), with("FibVia", "Via"),
                                  with("'flag'", "'other'"), with("'flag': 0", "'flag': -1"), with("1, 'f", "'f")}) {
    EXPECT_THROW(Kiv::strepToValue<Mpls::FibVia>(text), Kiv::RangeError) << text;
  }
  try {
    Kiv::strepToValue<Mpls::FibVia>(with("'flag': 0", "'flag': 256"));
    // Without this the test would also pass when nothing is thrown.
    FAIL();
  } catch (const Kiv::AttributeError& error) {
    EXPECT_STREQ(error.what(), "flag: \"256\" is no such number");
  }
}

TEST(Text, Enumerations) {
  EXPECT_EQ(stringValue(Colour::blue), "blue");
  EXPECT_EQ(Kiv::strepToValue<Colour>("red"), Colour::red);
  // A name has to match in full, so the beginning of "red" isn't enough; 256 is one more than
  // uint8_t holds.
  EXPECT_THROW(Kiv::strepToValue<Colour>("re"), Kiv::RangeError);
  EXPECT_THROW(Kiv::strepToValue<Colour>("256"), Kiv::RangeError);

  // The numbers are those of the protocols that publish them.
  using Mpls::LFib::Source;
  EXPECT_EQ(static_cast<int>(Source::ldp), 11);
  EXPECT_EQ(static_cast<int>(Source::isisSrV6Prefix), 16);
  EXPECT_EQ(static_cast<int>(Source::ospfSrV4Prefix), 21);
  EXPECT_EQ(static_cast<int>(Source::bgpLu), 26);
  EXPECT_EQ(static_cast<int>(Source::debug), 34);
  EXPECT_EQ(Testbed::text(Mpls::LFib::SourceInstance(200)), "200");
}

TEST(Text, ShortFormsForPeople) {
  EXPECT_EQ(Testbed::text(kVia), "10.0.1.2 Ethernet1");
  // An absent next hop and interface are each written as none. The weight appears here but not in
  // the line before, where it is 1.
  EXPECT_EQ(Testbed::text(Mpls::FibVia{.weight = 3}), "none none weight 3");
  EXPECT_EQ(Testbed::text(Mpls::RouterId{.rtrIdValue = {2, 2, 2, 2}}), "2.2.2.2:0");
  // An address without a length becomes a prefix of full length, 32 for IPv4.
  EXPECT_EQ(Testbed::text(Mpls::FwdEqvClass(Zonet::IpGenPrefix("10.0.0.1"))), "10.0.0.1/32");
  EXPECT_EQ(Testbed::text(Mpls::RouteKey::fromLabel(100)), "100");
  Mpls::ViaSet set;
  set.viaIs({.nextHop = Zonet::IpGenAddr("10.0.1.3"), .labelAction = Zonet::MplsLabelAction::pop, .weight = 2});
  set.viaIs({.nextHop = Zonet::IpGenAddr("10.0.1.2"),
             .labelAction = Zonet::MplsLabelAction::swap,
             .labelStack = {200, 300},
             .intf = Zonet::IntfId("Ethernet1")});
  EXPECT_EQ(Testbed::text(set), "10.0.1.2 Ethernet1 swap 300/200, 10.0.1.3 none pop none weight 2");
}

}  // namespace
