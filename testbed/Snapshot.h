#pragma once
#include "testbed/Published.h"

// For tests that hold an agent with a history against a fresh one.
namespace Testbed {

// All that the agent publishes, to the last field, but without the numbers that it is free to choose. What exists twice
// has two lines.
std::multiset<std::string> snapshot(const Router& router);

// What no hardware could be given, whatever the inputs. "MISSING" is a route's via set, a via or a repair tunnel;
// "UNCARRIABLE" a label beyond 20 bits. Routes that come ready made, from other agents or for debugging, don't count.
Lines flaws(const Router& router);

// The stores are as if the agent, which must not be running, had never been there. Players that read what it publishes
// have to be made anew, but for those of the four LFIBs.
void forgetAgent(const Router& router);

}  // namespace Testbed
