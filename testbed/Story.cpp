/*
 * Shows a router's life as differences: step() lets time pass, prints the event and the driver's
 * commands, then compares the lines of all shows with those kept from the step before.
 */
#include "testbed/Story.h"

#include <iostream>

namespace Testbed {

Story::Story(const std::string& title) : Router(TraceFile::on) {
  std::cout << title
            << "\nWhat happens, and what the MPLS agent does: + it publishes, - it withdraws, > it commands.\n\n";
}

void Story::step(const std::string& event, Kiv::Seconds time) {
  runFor(time);
  std::cout << event << '\n';
  for (const auto& command : host.driver()->takeCommands()) std::cout << "  > driver: " << command << '\n';
  Lines now;
  for (const auto& show : shows_) now.merge(show(*this));
  for (const auto& line : shown_)
    if (!now.contains(line)) std::cout << "  - " << line << '\n';
  for (const auto& line : now)
    if (!shown_.contains(line)) std::cout << "  + " << line << '\n';
  // Kept for the next step to compare with.
  shown_ = std::move(now);
}

}  // namespace Testbed
